/*
 * Gives the tests recognizable filler bytes and a real SHA-256 that hashes its parts as if joined.
 */
import { createHash } from 'node:crypto'
import type { Hash } from './parts.ts'

export const fill = (length: number, byte: number): Uint8Array => new Uint8Array(length).fill(byte)
export const hash: Hash = (...parts) =>
  Uint8Array.from(parts.reduce((sum, part) => sum.update(part), createHash('sha256')).digest())
