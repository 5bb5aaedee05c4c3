/** The service worker: opens the client without a network, streams an export to the disk, and rings when the client is closed. */
import { answerDisguise } from './disguise.ts'
import { answerExport, beginExport, confirmExport } from './download.ts'
import { EXPORT_PATH, type ToWorker } from './names.ts'
import { openFromNotice, showNotice } from './notice.ts'
import { scope } from './scope.ts'
import { answerFile, answerPage, renew } from './shell.ts'

// The first visit fetched its files before there was a worker. Without a network now, the next visit brings them.
scope.addEventListener('install', (event) => event.waitUntil(answerPage((work) => event.waitUntil(work)).catch(() => {})))
scope.addEventListener('activate', (event) => event.waitUntil(scope.clients.claim()))

scope.addEventListener('fetch', (event) => {
  const { request } = event
  const { origin, pathname } = new URL(request.url)
  if (request.method !== 'GET' || origin !== location.origin) return
  if (pathname.startsWith(EXPORT_PATH)) event.respondWith(answerExport(pathname))
  else if (request.mode === 'navigate' && /^\/(add)?$/.test(pathname)) event.respondWith(answerPage((work) => event.waitUntil(work)))
  else if (pathname.startsWith('/assets/')) event.respondWith(answerFile(request, (work) => event.waitUntil(work)))
  else if (pathname.startsWith('/d/')) event.respondWith(answerDisguise(request, (work) => event.waitUntil(work)))
})

scope.addEventListener('message', (event) => {
  const message = event.data as ToWorker
  const [port] = event.ports
  if (message === 'skipWaiting') event.waitUntil(scope.skipWaiting())
  else if (message.t === 'renew') event.waitUntil(renew().catch(() => false).then((done) => port?.postMessage(done)))
  else if (message.t === 'export-begin' && port) beginExport(message.token, message.filename, port, event.source!.id)
  else if (message.t === 'export-ask' && port) confirmExport(message.token, port)
})

scope.addEventListener('push', (event) => event.waitUntil(showNotice()))
scope.addEventListener('notificationclick', (event) => event.waitUntil(openFromNotice(event.notification)))
