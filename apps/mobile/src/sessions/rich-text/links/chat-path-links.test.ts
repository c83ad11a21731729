/*
 * Pins down how link targets, code spans and running text are recognised as paths, and how such a
 * path is resolved against the task's folder. The tables pair an input with its exact result, and
 * null or undefined stands for text that names no path. Most cases sit on a boundary, where a
 * small change to a pattern would flip the outcome.
 */
import { expect, test } from 'vitest'
import { findBareFilePathMatch } from './bare-file-paths'
import {
  chatPathLabelReadsAsFileReference,
  classifyChatPathLinkTarget,
  classifyInlineCodePathCandidate,
} from './chat-path-links'
import { resolveChatAbsPath, toWorkdirRel } from './workdir-paths'

/**
 * Builds the expected candidate for a plain file; the second argument overrides the flags or adds
 * a line and column.
 */
const file = (href: string, more = {}) => ({ href, directoryShape: false, ambiguousShape: false, ...more })

// A suffix that is no valid place stays in the name: "20-10" runs backwards and "0" is no line
// number, so both remain in href and the shape becomes ambiguous.
test.each([
  ['src/app.txt:12:3', file('src/app.txt', { line: 12, column: 3 })],
  ['src/app.txt:10-20', file('src/app.txt', { line: 10 })],
  ['src/app.txt:20-10', file('src/app.txt:20-10', { ambiguousShape: true })],
  ['src/app.txt:0', file('src/app.txt:0', { ambiguousShape: true })],
  ['README.md', file('README.md', { ambiguousShape: true })],
  ['src/utils', file('src/utils', { ambiguousShape: true })],
  ['./a.txt', file('./a.txt')],
  ['src/', { href: 'src', directoryShape: true, ambiguousShape: false }],
  ['C:\\work\\a.txt', file('C:\\work\\a.txt')],
  ['file:///tmp/a%20b.txt', file('file:///tmp/a%20b.txt')],
  ['zqt-file://open?path=%2FUsers%2Fme%2Fa.png', file('/Users/me/a.png')],
  ['zqt-file:///C:/x/y.txt', file('C:/x/y.txt')],
  ['zqt-file://open', null],
  ['zqt-file:///a%E0', null],
  ['/', null],
  ['foo', null],
  ['#intro.md', null],
  ['mailto:x', null],
  ['HTTPS://a.b/c.txt', null],
])('the target %j names %j', (target, candidate) => {
  expect(classifyChatPathLinkTarget(target)).toEqual(candidate)
})

// A link target "#intro.md" is a fragment, but in code it can be a file name. Blanks around code
// are not trimmed away, and a word without separator or extension is no path.
test('code names a file only as it stands', () => {
  expect(classifyInlineCodePathCandidate('#intro.md')).toEqual(file('#intro.md', { ambiguousShape: true }))
  expect(classifyInlineCodePathCandidate(' a.txt')).toBeNull()
  expect(classifyInlineCodePathCandidate('constructor')).toBeNull()
})

// An absolute target ignores the folder, and a relative one is joined with the separator the
// folder uses.
test.each([
  ['src/a.txt', '/home/u/proj/', '/home/u/proj/src/a.txt'],
  ['src/a.txt', '/', '/src/a.txt'],
  ['src/a.txt', 'C:\\proj', 'C:\\proj\\src\\a.txt'],
  ['/C:/work/a.txt', 'C:\\proj', 'C:/work/a.txt'],
  ['/C:', 'C:\\proj', 'C:/'],
  ['file:///tmp/a%20b.txt', '/w', '/tmp/a b.txt'],
])('%s in %s is %s', (href, workdir, path) => {
  expect(resolveChatAbsPath(href, workdir)).toBe(path)
})

// Null covers the folder itself and everything outside it. "project" begins with "proj" but is
// another folder, and paths with a drive are compared without regard to case.
test.each([
  ['/home/u/proj', '/home/u/proj/./a//b', 'a/b'],
  ['/home/u/proj', '/home/u/proj', null],
  ['/home/u/proj', '/home/u/proj/../x', null],
  ['/home/u/proj', '/home/u/project/x', null],
  ['C:\\Proj', 'c:\\proj\\A.txt', 'A.txt'],
  ['C:\\proj', '/x', null],
])('below %s, %s is %s', (workdir, path, relative) => {
  expect(toWorkdirRel(workdir, path)).toBe(relative)
})

// Undefined means no match, as the optional access below turns null into it.
test.each([
  ['see src/app.txt:12, then', 'src/app.txt:12'],
  ['dir/my file/b.txt', undefined],
  ['a/b, src/a.txt', 'src/a.txt'],
  ['x=src/a.txt', undefined],
  ['(src/a.txt)', 'src/a.txt'],
  ['「src/a.txt」', 'src/a.txt'],
  ['at C:\\x\\a.txt:3:4.', 'C:\\x\\a.txt:3:4'],
  ['~/a/b.txt', undefined],
  ['https://a.b/c.txt', undefined],
  ['src/a.txt.', 'src/a.txt'],
  ['src/a.txt:abc', undefined],
  ['and/or src/.env', undefined],
])('the path in %j is %j', (text, path) => {
  expect(findBareFilePathMatch(text, 0)?.value).toBe(path)
})

// "other.md" passes although the link leads elsewhere: a label shaped like a file is enough.
test('a label that names the file reads as a file', () => {
  const path = file('src/app.txt', { line: 12 })
  const reads = (label: string) => chatPathLabelReadsAsFileReference(label, path, 'src/app.txt:12')
  expect(['app.txt:12', 'src/app.txt:12', 'other.md', 'the app', ''].map(reads)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
})
