/**
 * What a payment proves without showing it: that two notes of the public log are worth what two new ones and the fee are,
 * that the payer may spend them, and that each note has one nullifier. Any change here, even of a check that seems to repeat
 * another, changes the circuit's key, which is one of the chain's rules.
 *
 * The library is handed in: it is large, and page and relay load it in ways of their own.
 */
import type { Bool as BoolValue, Field as FieldValue } from 'o1js'
import { commitment, nullifier, numberOf, placeOf } from './field.ts'
import type { PayRequest } from './request.ts'

type Library = typeof import('o1js')

const DEPTH = 32

export interface Public {
  root: FieldValue
  nf1: FieldValue
  nf2: FieldValue
  c1: FieldValue
  c2: FieldValue
  out: FieldValue
  ctx: FieldValue
}
export interface Spent {
  v: FieldValue
  nk: FieldValue
  rho: FieldValue
  path: FieldValue[]
  /** The note's place in the log, lowest bit first, then whether it is a real note. */
  bits: BoolValue[]
}
export interface Made {
  v: FieldValue
  a: FieldValue
}

export function circuit({ Bool, Experimental, Field, Poseidon, Provable, Struct }: Library) {
  const hash = (use: string, ...input: FieldValue[]) => Poseidon.hashWithPrefix(use, input)

  const publicInput = Struct({ root: Field, nf1: Field, nf2: Field, c1: Field, c2: Field, out: Field, ctx: Field })
  const spent = Struct({
    v: Field, nk: Field, rho: Field, path: Provable.Array(Field, DEPTH),
    // As plain numbers they could be something else than 0 and 1, and one note would have several nullifiers.
    bits: Provable.Array(Bool, DEPTH + 1),
  })
  const made = Struct({ v: Field, a: Field })

  function rules(pub: Public, in1: Spent, in2: Spent, out1: Made, out2: Made): void {
    for (const [note, nf] of [[in1, pub.nf1], [in2, pub.nf2]] as const) {
      let above = hash('note', note.v, hash('address', hash('owner', note.nk), note.rho))
      for (let level = 0; level < DEPTH; level++) {
        const left = Provable.if(note.bits[level]!, note.path[level]!, above)
        above = Poseidon.hash([left, above.add(note.path[level]!).sub(left)])
      }
      const real = note.bits[DEPTH]!.toField()
      // A real note lies in the log, another one is worth nothing.
      real.mul(above.sub(pub.root)).assertEquals(0)
      real.sub(1).mul(note.v).assertEquals(0)
      hash('nullifier', note.nk, note.rho, Field.fromBits([...note.bits])).assertEquals(nf)
      note.v.toBits(64)
    }
    // Two different notes.
    pub.nf1.sub(pub.nf2).inv()
    for (const [note, commitment] of [[out1, pub.c1], [out2, pub.c2]] as const) {
      hash('note', note.v, note.a).assertEquals(commitment)
      note.v.toBits(64)
    }
    pub.out.toBits(64)
    in1.v.add(in2.v).assertEquals(out1.v.add(out2.v).add(pub.out))
  }

  return {
    rules, publicInput, spent, made,
    payment: () => Experimental.ZkFunction({
      name: 'payment', publicInputType: publicInput, privateInputTypes: [spent, spent, made, made], main: rules,
    }),
  }
}

/** A wallet's request, as the circuit takes it. */
export function inputsOf({ Bool, Field }: Library, request: PayRequest): [Public, Spent, Spent, Made, Made] {
  const spent = [request.spent1, request.spent2]
  const made = [request.made1, request.made2]
  const notes = spent.map((note): Spent => {
    const place = placeOf(note.index, note.isReal)
    return {
      v: Field(note.v), nk: Field(numberOf(note.nk)), rho: Field(numberOf(note.rho)),
      path: Array.from({ length: DEPTH }, (_, level) => Field(numberOf(note.path.subarray(level * 32, level * 32 + 32)))),
      bits: Array.from({ length: DEPTH + 1 }, (_, bit) => Bool(((place >> BigInt(bit)) & 1n) === 1n)),
    }
  })
  const nullifiers = spent.map(({ nk, rho, index, isReal }) => Field(nullifier(numberOf(nk), numberOf(rho), placeOf(index, isReal))))
  const commitments = made.map(({ v, address }) => Field(commitment(BigInt(v), numberOf(address))))
  const results = made.map(({ v, address }): Made => ({ v: Field(v), a: Field(numberOf(address)) }))
  const pub: Public = {
    root: Field(numberOf(request.root)), nf1: nullifiers[0]!, nf2: nullifiers[1]!, c1: commitments[0]!, c2: commitments[1]!,
    out: Field(request.out), ctx: Field(numberOf(request.ctx)),
  }
  return [pub, notes[0]!, notes[1]!, results[0]!, results[1]!]
}
