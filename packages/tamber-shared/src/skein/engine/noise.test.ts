/*
 * Checks the IK handshake byte for byte against fixed expected messages, then that a sealed
 * message depends on both its recipient and its purpose. Fixed ephemeral keys take the place of
 * random ones, since otherwise no two runs would write the same bytes.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js'
import { expect, test } from 'vitest'
import { utf8 } from '../encodings.ts'
import { keyPairOf, NoiseHandshake } from './noise.ts'
import { sealFor, unsealWith } from './sealed-message.ts'

const key = (hex: string) => keyPairOf(hexToBytes(hex))
const caller = key('e61ef9919cde45dd5f82166404bd08e38bceb5dfdfded0a34c8df7ed542214d1')
const called = key('4a3acbfdb163dec651dfa3194dece676d437029c62a408b4c5ea9114246e4893')
const first = key('893e28b9dc6ca8d611ab664754b8ceb7bac5117349a4439a6b0569da977c464a')
const second = key('bbdb4cdbd309f1a1f2e1456967fe288cadd6f712d65dc7b7793d5e63da6b375b')
const prologue = utf8('John Galt')

test('writes what the reference implementation of the handshake reads', () => {
  const one = new NoiseHandshake({
    ...({ pattern: 'IK', isCaller: true } as const),
    ...{ prologue, own: caller, peer: called.public, ephemeral: first },
  })
  // Gets no peer: the called side learns the caller's key from the first message, as is checked
  // below.
  const other = new NoiseHandshake({ pattern: 'IK', isCaller: false, prologue, own: called, ephemeral: second })
  const call = one.write(utf8('one'))
  // 99 bytes: 32 for the ephemeral key, 48 for the caller's sealed key and 19 for the sealed
  // payload of 3.
  expect(bytesToHex(call)).toBe(
    'ca35def5ae56cec33dc2036731ab14896bc4c75dbb07a61f879f8e3afa4c7944718da798efbcd91528520204f904b9bd6c7413dccdc214d951e15253e39987f18146e8cd0873654207148333479d4d16e192f1a5f88833b305b07d9e92ffec849b2adb',
  )
  // Byte 60 lies within the caller's sealed key. The failed attempt must leave the handshake as it
  // was, or the genuine message on the next line could not be read.
  expect(other.tryRead(call.map((byte, at) => (at === 60 ? byte ^ 1 : byte)))).toBeNull()
  expect([other.tryRead(call), other.peer]).toEqual([utf8('one'), caller.public])
  const answer = other.write(utf8('two'))
  // 51 bytes: the ephemeral key and the sealed payload, as the answer names no further key.
  expect(bytesToHex(answer)).toBe(
    '95ebc60d2b1fa672c1f46a8aa265ef51bfe38e7ccb39ec5be34069f1448088436a63fa7152ad86728fd9dac70b32af859b43dd',
  )
  expect(one.tryRead(answer)).toEqual(utf8('two'))
  expect(bytesToHex(one.split().send)).toBe('08747499ec590f2ed8e168d12514006b66f50a670323d86cbb1f53ffe6b7b51a')
  // The directions are crossed: what one side sends with, the other receives with.
  expect(other.split().receive).toEqual(one.split().send)
})

test('a sealed message opens for its recipient and purpose alone', () => {
  const random = () => first.secret
  const sealed = sealFor(called.public, 'letters', utf8('basil'), random)
  expect(unsealWith(called, 'letters', sealed)).toEqual(utf8('basil'))
  // A wrong purpose and a wrong key both give null instead of throwing.
  expect([unsealWith(called, 'parcels', sealed), unsealWith(caller, 'letters', sealed)]).toEqual([null, null])
})
