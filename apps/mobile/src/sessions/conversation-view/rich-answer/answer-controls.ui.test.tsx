/*
 * Renders the answer's field and slider inside a hand-made context that holds just `values` and
 * `choose`. One test sends values in and reads the field; the other moves the slider and reads
 * what reaches `choose`.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { AnswerInput, AnswerRange } from './answer-controls'
import { type RichDocument, RichDocumentContext } from './rich-document-context'

const node: RichNode = { id: 'name', kind: 'input', props: { label: 'Name' }, children: [] }
const field = (value: string) => (
  <RichDocumentContext value={{ values: new Map([['name', value]]), choose() {} } as unknown as RichDocument}>
    <AnswerInput node={node} />
  </RichDocumentContext>
)

test('a field shows what a button wrote into it, also after somebody typed there', () => {
  const { rerender } = render(field(''))
  const input = screen.getByLabelText<HTMLInputElement>('Name')
  // Typing comes first so that the field has text of its own; 'Fern' then arrives from outside and
  // has to replace it.
  fireEvent.change(input, { target: { value: 'Basil' } })
  rerender(field('Basil'))
  rerender(field('Fern'))
  expect(input.value).toBe('Fern')
})

test('a slider with steps of a tenth stands at tenths', () => {
  const range: RichNode = { id: 'dose', kind: 'range', props: { label: 'Dose', max: 1, step: 0.1 }, children: [] }
  const choose = vi.fn()
  render(
    <RichDocumentContext value={{ values: new Map(), choose } as unknown as RichDocument}>
      <AnswerRange node={range} />
    </RichDocumentContext>,
  )
  // Without a layout the track is one point long, and begins at half a thumb.
  fireEvent.mouseDown(screen.getByTestId('message.richAnswer.range'), { button: 0, buttons: 1, clientX: 14.3 })
  // The match is exact: in floating point 3 * 0.1 is 0.30000000000000004, so an unrounded step
  // would not pass.
  expect(choose).toHaveBeenCalledWith([['dose', 0.3]])
})
