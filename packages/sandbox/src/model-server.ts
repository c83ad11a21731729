/*
 * Serves two fixed JSON answers on a free local port, built once from the given models, until the
 * caller closes it.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface ServedModel {
  id: string
  contextWindow: number
}

/** A model server as somebody has it under their desk: it says what it is, and which models it serves. */
export async function startModelServer(models: readonly ServedModel[]) {
  const answers: Record<string, object> = {
    '/version': { version: '0.9.1' },
    '/v1/models': {
      object: 'list',
      data: models.map(({ id, contextWindow }) => ({
        ...{ id, root: id, object: 'model', owned_by: 'vllm', max_model_len: contextWindow },
      })),
    },
  }
  const server: Server = createServer(({ url = '' }, response) => {
    // The whole url must match, so "/version?x=1" gets 404 with an empty object. The own-property
    // check keeps a path from finding something that objects inherit.
    const answer = Object.hasOwn(answers, url) ? answers[url] : undefined
    response.writeHead(answer ? 200 : 404, { 'content-type': 'application/json' }).end(JSON.stringify(answer ?? {}))
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    close: () =>
      new Promise<void>((resolve) => {
        // close alone waits for open connections, and one kept alive would hold it up; ending them
        // all lets the callback come.
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}
