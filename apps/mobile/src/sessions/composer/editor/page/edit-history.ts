import type { ComposerNode } from '../../document/composer-document'
import type { SelectionPrefix } from '../../document/document-selection'

export interface EditMoment {
  nodes: readonly ComposerNode[]
  caret: SelectionPrefix
}

const MAX_STEPS = 100
const PAUSE_MS = 700

/** Steps back and forward through what was written; a word or so at a time. */
export class EditHistory {
  private moments: EditMoment[]
  private at = 0
  private lastTyped = Number.NEGATIVE_INFINITY

  constructor(start: EditMoment) {
    this.moments = [start]
  }

  /** `isTyping`: goes on in the same step until there is a pause or a word ends. */
  note(moment: EditMoment, isTyping: boolean, now: number): void {
    const joins = isTyping && now - this.lastTyped < PAUSE_MS && this.at > 0
    this.moments.length = this.at + 1
    if (joins) this.moments[this.at] = moment
    else {
      this.moments.push(moment)
      if (this.moments.length > MAX_STEPS) this.moments.shift()
      this.at = this.moments.length - 1
    }
    this.lastTyped = isTyping ? now : Number.NEGATIVE_INFINITY
  }

  step(by: -1 | 1): EditMoment | null {
    const moment = this.moments[this.at + by]
    if (!moment) return null
    this.at += by
    this.lastTyped = Number.NEGATIVE_INFINITY
    return moment
  }
}
