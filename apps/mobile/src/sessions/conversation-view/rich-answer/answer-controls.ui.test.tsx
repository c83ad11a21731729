import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { AnswerInput } from './answer-controls'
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
  fireEvent.change(input, { target: { value: 'Basil' } })
  rerender(field('Basil'))
  rerender(field('Fern'))
  expect(input.value).toBe('Fern')
})
