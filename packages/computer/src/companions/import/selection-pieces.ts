import type { OpenRecord } from 'tamber-shared/records'
import { fields, text } from '../../channels/arguments.ts'
import { invalidRequest } from '../../refusal.ts'

const MAX_LENGTH = 134_217_728

/** A selection that is too long for one request comes in pieces, in order; one that begins anew takes the place of the old. */
export function createSelectionPieces() {
  const begun = new Map<string, string>()
  return {
    /** Null as long as pieces are missing. */
    join(input: OpenRecord): OpenRecord | null {
      if (input.selectionChunk === undefined) return input
      const piece = fields(input.selectionChunk, 'selectionChunk')
      const id = text(piece.id, 'id')
      const before = piece.offset === 0 ? '' : (begun.get(id) ?? '')
      const whole = before + text(piece.text, 'text')
      const total = Number(piece.total)
      if (piece.offset !== before.length || whole.length > total || total > MAX_LENGTH)
        throw invalidRequest('A piece of the selection is missing')
      begun.set(id, whole)
      if (whole.length < total) return null
      begun.delete(id)
      return fields(JSON.parse(whole), 'selection')
    },
  }
}
