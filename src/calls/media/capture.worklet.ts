/** Where the platform gives no other way to the microphone's samples: copies them out. */
registerProcessor('call-capture', class extends AudioWorkletProcessor {
  process([input]: Float32Array[][]): boolean {
    if (input?.[0]) this.port.postMessage(input[0].slice())
    return true
  }
})
