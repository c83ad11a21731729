/*
 * Builds the script text that adds Mermaid to a page and then runs the given code, or `failCode`
 * when that fails.
 */
import { MERMAID_SCRIPT, MERMAID_VERSION } from '../libraries/mermaid.generated'
import { scriptString } from './escape-html'
import { addElementJs, loaderJs } from './library-loader'

export const MOBILE_MERMAID_VERSION = MERMAID_VERSION

/** A slow phone needs seconds for so large a library. */
const MERMAID_LOAD_TIMEOUT_MS = 10_000

/**
 * Made by the first call and shared by later pages, since the library text is the same for each.
 */
let elements: string | null = null

export function buildMermaidLoaderJs(code: string, failCode = ''): string {
  elements ??= addElementJs('script', scriptString(MERMAID_SCRIPT))
  return loaderJs({ name: 'mermaid', timeoutMs: MERMAID_LOAD_TIMEOUT_MS, elements }, code, failCode)
}
