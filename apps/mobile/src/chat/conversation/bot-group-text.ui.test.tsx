/*
 * Checks which mentions in a bot's markdown message become pressable and which member each press
 * reports.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { BotGroupMarkdownText } from './bot-group-text'

test('a mention can be pressed wherever it stands but in a link or in code', () => {
  const fern = { botId: 'fern', name: 'Fern' }
  const onPress = vi.fn()
  const mentionContext = {
    ...{ members: [fern], mentions: { all: false, botIds: ['fern'] }, labels: ['Fern'] },
    onPress,
  }
  // Five mentions stand here, but only the plain, the bold and the struck-through one may get the
  // link role. richContent is left off, so the markdown link is not opened as a link either.
  const content = 'Ask @Fern, **ask @Fern now**, or ~~*@Fern*~~, but not `@Fern` or [@Fern](https://fern.example)'
  render(<BotGroupMarkdownText authorKind="bot" content={content} mentionContext={mentionContext} />)
  const mentions = screen.getAllByRole('link')
  for (const mention of mentions) fireEvent.click(mention)
  expect(mentions.map(({ textContent }) => textContent)).toEqual(['@Fern', '@Fern', '@Fern'])
  expect(onPress.mock.calls.map(([member]) => member)).toEqual([fern, fern, fern])
})
