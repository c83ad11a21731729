import { render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { buildMessageContentLayout } from '../../message-content-layout'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import { MarkdownBody } from './markdown-body'

vi.mock('../rich-answer/rich-answer', () => ({ RichAnswer: () => null }))

test('a file named above an answer that is still being written can be opened', async () => {
  const files = {
    ...{ deviceId: 'desk', sessionId: 'garden', workdir: '/garden', onOpenPath: vi.fn() },
    statPath: async () => ({ kind: 'file' as const }),
  }
  render(
    <ChatFilePathContext value={files}>
      <MarkdownBody
        renderRichAnswers
        streaming
        layout={buildMessageContentLayout({ screenWidth: 390 })}
        text={'See `src/beds.ts`:\n\n```zephyn-ui\n'}
      />
    </ChatFilePathContext>,
  )
  expect(await screen.findByRole('link')).toHaveProperty('textContent', 'src/beds.ts')
})
