import type { PhotoPickOptions, PickResult } from './pickers-types'

const answers: PickResult[] = []

/** Tests say what the user will pick next; without an answer every picker is cancelled. */
export function answerNextPick(result: PickResult): void {
  answers.push(result)
}

const next = async (): Promise<PickResult> => answers.shift() ?? { outcome: 'cancelled' }

export const pickPhotos = (_options: PhotoPickOptions = {}): Promise<PickResult> => next()
export const takePhoto = (): Promise<PickResult> => next()
export const pickDocuments = (): Promise<PickResult> => next()
