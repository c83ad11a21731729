/*
 * Renders one card whose text is a fenced rich block and expects the label inside the block to
 * appear as text of its own.
 */
import { render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { CompanionCardMarkdown } from './companion-card-markdown'

test('what another companion found out is drawn as it was meant, not as its source', async () => {
  const node = { seq: 1, op: 'create', id: 'rain', kind: 'stat', props: { label: 'Rain', value: 12 } }
  const text = `\`\`\`zephyn-ui\n${JSON.stringify(node)}\n\`\`\``
  render(
    <AuthReactContext value={{ user: null } as AuthContext}>
      <CompanionCardMarkdown text={text} cacheKey="result" actions={{ screenWidth: 390 }} />
    </AuthReactContext>,
  )
  // findByText keeps looking for a while, so the block need not be there after the first render.
  expect(await screen.findByText('Rain')).toBeTruthy()
})
