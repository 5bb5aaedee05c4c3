/*
 * Checks how a file's name and its first bytes together decide the risk level, the label shown and
 * the name to save under, and when a person is asked at all. The judging tests only compare
 * results, while the last one plugs an answer into the shared ports and takes it out again.
 */
import { expect, test } from 'vitest'
import { latin1 } from '../image/pictures.fixture.ts'
import { plugMedia, type RiskQuestion } from '../ports.ts'
import { confirmFileRisk, fileRisk, fileSaveName, imgSaveName } from './gate.ts'
import { FR_CAUTION_EXT, FR_DANGER_EXT, frExtLabel } from './types.ts'

// An empty second column stands for bytes that are not known. `lib.war` is danger with ZIP bytes
// behind it but caution without, and the turned `photo.jpg` collects a reason while its level
// stays none.
test.each([
  ['report.pdf.exe', '', 'danger', ['double-extension']],
  ['holiday.jpg', 'MZ\x90\0', 'danger', ['magic-mismatch']],
  ['tool.exe', 'MZ\x90\0', 'danger', []],
  ['fdp\u202e.exe', '', 'danger', ['name-spoof']],
  ['\u202ephoto.jpg', '', 'none', ['name-spoof']],
  ['photo.png', '\xcf\xfa\xed\xfe', 'danger', ['magic-mismatch']],
  ['notes.txt', '#!/bin/sh', 'danger', ['magic-mismatch']],
  ['app.apk', 'PK\x03\x04', 'danger', []],
  ['lib.war', 'PK\x03\x04', 'danger', []],
  ['lib.war', '', 'caution', []],
  ['report.docx', 'PK\x03\x04', 'none', []],
  ['a.jpg.docm', '', 'caution', []],
  ['anything', '%PDF-1.7', 'caution', []],
  ['.exe', '', 'danger', []],
  ['evil.bat.', '', 'danger', []],
  ['evil.bat . .', '', 'danger', []],
  ['invoice.html', '<html', 'none', []],
  ['drawing.svg', '<svg', 'none', []],
  ['song.mp3', 'ID3', 'none', []],
])('weighs a name against the bytes behind it: %j beginning with %j', (name, head, level, reasons) => {
  expect(fileRisk(name, head ? latin1(head) : null)).toMatchObject({ level, reasons })
})

test('says what a file really is', () => {
  expect(fileRisk('lib.war', latin1('PK\x03\x04')).realType).toBe('Java WAR (.war)')
  expect(fileRisk('scan.pdf', null).realType).toBe(fileRisk('x', latin1('%PDF')).realType)
  // Collects extensions whose label is empty or still a bare `frt.` key, so one added to either
  // set needs an entry in the label table too.
  const unnamed = [...FR_DANGER_EXT, ...FR_CAUTION_EXT].filter((ext) => !frExtLabel(ext) || frExtLabel(ext).startsWith('frt.'))
  expect(unnamed).toEqual([])
})

test('a file is saved under the very name that was judged', () => {
  expect(['evil.bat.', ' a/b\\c.txt ', 'x\u202efdp.exe ..'].map(fileSaveName)).toEqual(['evil.bat', 'a_b_c.txt', 'xfdp.exe'])
  const jpeg = latin1('\xff\xd8\xff\xe0 and more')
  expect(['photo.hta', '...', 'a.tar.gz'].map((name) => imgSaveName(name, jpeg))).toEqual(['photo.jpg', 'photo.jpg', 'a.tar.jpg'])
  expect(imgSaveName('photo.hta', latin1('<script>alert()'))).toBeUndefined()
})

test('asks only about what could do harm, and takes the answer', async () => {
  const asked: RiskQuestion[] = []
  plugMedia({ askRisk: async (question) => { asked.push(question); return false } })
  expect(await confirmFileRisk('photo.jpg', null, 'Ann')).toBe(true)
  expect(await confirmFileRisk('photo.jpg.exe', null, ' ')).toBe(false)
  expect(asked).toMatchObject([{ name: 'photo.jpg.exe', isDisguised: true }])
  // Object.assign copies the undefined as well, so the plug is gone and later calls answer true
  // unasked.
  plugMedia({ askRisk: undefined })
})
