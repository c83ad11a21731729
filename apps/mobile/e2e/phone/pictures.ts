import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { Screen } from './screen'
import type { ViewNode } from './view-tree'

/** What a picture view tells the app. */
export const PICTURE_VIEW = {
  validAttributes: { source: true },
  directEventTypes: { topLoad: { registrationName: 'onLoad' }, topError: { registrationName: 'onError' } },
}
const SIZE = { width: 800, height: 600 }

/** This phone draws no pictures. It says that they are there, all of one size, unless their file is missing. */
export class Pictures {
  private readonly screen: () => Screen
  private readonly shown = new Map<number, string>()

  constructor(screen: () => Screen) {
    this.screen = screen
  }

  follow(nodes: readonly ViewNode[]): void {
    for (const node of nodes) {
      const [source] = (node.viewName.endsWith('_ExpoImage') && (node.props.source as { uri?: string }[])) || []
      const uri = source?.uri
      if (!uri || this.shown.get(node.tag) === uri) continue
      this.shown.set(node.tag, uri)
      const isMissing = uri.startsWith('file:') && !existsSync(fileURLToPath(uri))
      if (isMissing) this.screen().send(node, 'topError', { error: 'No such file' })
      else this.screen().send(node, 'topLoad', { cacheType: 'none', source: { url: uri, ...SIZE } })
    }
  }
}
