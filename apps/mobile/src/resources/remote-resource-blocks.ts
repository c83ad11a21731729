/*
 * Reads the blocks of a resource's content whole, yet within bounds. normalizeRemoteBlocks refuses
 * a list that is too long, then readBlock checks each block by itself, so a bad one is dropped and
 * its neighbours stay. isBoundedData walks the data without changing it, and what passes is handed
 * on with all its members.
 */
import { asRecord, readFitting, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { readWholeRemoteText } from './remote-actions'
import type { RemoteText } from './remote-text'

/** A piece of a resource's content. A client that cannot draw its primitive shows the words. */
export interface RemoteBlock {
  readonly id: string
  readonly primitive: string
  readonly fallbackMarkdown: string
  readonly title?: RemoteText
  readonly data?: UnknownRecord
}

const MAX_NAME = 160
const MAX_FALLBACK = 100_000
/**
 * The data itself is at depth 0, so twelve levels may lie below it.
 */
const MAX_DEPTH = 12
const MAX_JSON = 5_000_000
const MAX_TEXT = 1_000_000
const MAX_KEY = 512
/**
 * Copied onto another object by assignment, such keys could reach its prototype or hide its
 * constructor.
 */
const UNSAFE_KEYS = ['__proto__', 'prototype', 'constructor']

/** How much a block may bring. Who expects long lists names bounds of their own. */
export interface RemoteBlockBounds {
  readonly blocks: number
  /**
   * Counted over the whole data of one block, with lists and objects as values too: { list: [1, 2]
   * } uses four.
   */
  readonly values: number
  readonly listLength: number
}
const USUAL_BOUNDS: RemoteBlockBounds = { blocks: 256, values: 50_000, listLength: 1_000 }

export function normalizeRemoteBlocks(value: unknown, bounds = USUAL_BOUNDS): RemoteBlock[] {
  const fits = Array.isArray(value) && value.length <= bounds.blocks
  return fits ? readFitting(value, (block) => readBlock(block, bounds)) : []
}

function readBlock(value: unknown, bounds: RemoteBlockBounds): RemoteBlock | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  const primitive = readName(record?.primitive, MAX_NAME)
  const fallbackMarkdown = readText(record?.fallbackMarkdown, MAX_FALLBACK)
  if (!record || !id || !primitive || fallbackMarkdown === null) return null
  const title = Object.hasOwn(record, 'title') ? readWholeRemoteText(record.title) : undefined
  // Missing data is fine, but data out of bounds refuses the whole block and not just the data.
  if (title === null || (record.data !== undefined && !isBoundedData(record.data, bounds))) return null
  const data = asRecord(record.data)
  return { id, primitive, fallbackMarkdown, ...(title !== undefined && { title }), ...(data && { data }) }
}

/** Whoever draws a block walks through its data: that must end soon. */
function isBoundedData(data: unknown, { values, listLength }: RemoteBlockBounds): boolean {
  // Shared by all calls of fits for this data, so many small branches use up the same allowance as
  // one large one.
  let left = values
  const fits = (value: unknown, depth: number): boolean => {
    left -= 1
    if (left < 0 || depth > MAX_DEPTH) return false
    if (value === null || typeof value === 'boolean') return true
    if (typeof value === 'number') return Number.isFinite(value)
    if (typeof value === 'string') return value.length <= MAX_TEXT
    // The length is checked before the entries, so an overlong list is refused without being
    // walked.
    if (Array.isArray(value)) return value.length <= listLength && value.every((entry) => fits(entry, depth + 1))
    const isKey = (key: string) => key.length <= MAX_KEY && !UNSAFE_KEYS.includes(key)
    return (
      typeof value === 'object' && Object.entries(value).every(([key, entry]) => isKey(key) && fits(entry, depth + 1))
    )
  }
  // The order matters: only data that the walk found shallow and limited is serialized. The total
  // still has to be checked, as five texts of 1,000,000 characters each pass alone but exceed
  // 5,000,000 with their quotes.
  return fits(data, 0) && JSON.stringify(data).length <= MAX_JSON
}
