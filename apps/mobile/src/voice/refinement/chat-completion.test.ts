/*
 * Runs the model client against made-up responses, so no network is needed. The same event text is
 * read as a byte stream and as one string, and both must give the same object. The other tests
 * cover the renewed token, an error event within a stream and the fixed form of the cache key.
 */
import { expect, test } from 'vitest'
import {
  MobileLiteLlmTextModelClient,
  makeMobileRefinerPromptCacheKey,
  parseJsonObject,
  readBufferedChatCompletion,
} from './chat-completion'

const event = (content: unknown) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\r\n\r\n`
/**
 * Joined, the pieces give {"text":"Water the 番茄"}. The second one carries its content as a list of
 * a string and a text part, and the field name itself is cut in two.
 */
const REPLY = `: hello\r\n\r\n${event('{"te')}${event(['xt":"Wat', { text: 'er the 番茄' }])}${event('"}')}data: [DONE]\r\n\r\n`

/** Cut anywhere, also within a character. */
function reply(text: string, pieces = 7): Response {
  // Both Chinese characters take three bytes in UTF-8, so cuts after every seven bytes can fall
  // inside one, or between \r and \n.
  const bytes = new TextEncoder().encode(text)
  const stream = new ReadableStream<Uint8Array>({
    start(controller) {
      for (let at = 0; at < bytes.length; at += pieces) controller.enqueue(bytes.slice(at, at + pieces))
      controller.close()
    },
  })
  return new Response(stream)
}
const request = { model: 'auto', schemaName: 'dictation_refinement', system: '', user: {} }

test('a reply is shown while it grows, and a token that has run out is renewed once', async () => {
  const used: (string | null)[] = []
  const answers = [new Response(null, { status: 401 }), reply(REPLY)]
  const client = new MobileLiteLlmTextModelClient(
    async ({ refreshAccessToken }) => ({ url: 'https://voice', authorization: refreshAccessToken ? 'new' : 'old' }),
    async (_, init) => {
      used.push(new Headers(init?.headers).get('authorization'))
      return answers.shift() as Response
    },
  )
  const shown: string[] = []
  expect(await client.requestJson({ ...request, onTextSnapshot: (text) => shown.push(text) })).toEqual({
    text: 'Water the 番茄',
  })
  // One snapshot is right: after the first event there is no "text" field yet, and the third adds
  // only the closing quote and brace, which leaves the text unchanged.
  expect(shown).toEqual(['Water the 番茄'])
  expect(used).toEqual(['old', 'new'])
})

test.each([
  ['the same events at once', REPLY],
  ['a plain document', '{"choices":[{"message":{"content":"{\\"text\\":\\"Water the 番茄\\"}"}}]}'],
])('where replies do not stream, %s is read too', (_, body) => {
  expect(parseJsonObject(readBufferedChatCompletion(body))).toEqual({ text: 'Water the 番茄' })
})

test('an error in the middle of a reply fails the request', async () => {
  // The error replaces the end mark, when the text is already complete; the request must fail all
  // the same.
  const broken = REPLY.replace('data: [DONE]', 'data: {"error":{"message":"overloaded"}}')
  const target = async () => ({ url: 'https://voice', authorization: 'old' })
  await expect(
    new MobileLiteLlmTextModelClient(target, async () => reply(broken)).requestJson(request),
  ).rejects.toThrow()
})

test('warming up and asking meet one cache entry', () => {
  // The blank scope counts as "default". A change to the parts of the key or their order shows up
  // here.
  expect(makeMobileRefinerPromptCacheKey({ ...request, scope: ' ' })).toBe('zqt:dictation_refinement:54fb8d81b247ff5b')
})
