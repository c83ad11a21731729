import { useEffect, useState } from 'react'
import { TYPESET_FORMULAS_JS } from '../../rich-text/pages/typeset-formulas'

/** What sets the formulas of a page. Null while it is on its way: it is large, and loaded for pages with formulas alone. */
export function useFormulaScript(html: string): string | null {
  const hasFormulas = html.includes(' data-latex="')
  const [script, setScript] = useState<string | null>(null)
  useEffect(() => {
    if (!hasFormulas) return undefined
    let isWanted = true
    import('../../rich-text/pages/katex-loader').then(
      ({ buildKatexLoaderJs }) => isWanted && setScript(`<script>${buildKatexLoaderJs(TYPESET_FORMULAS_JS)}</script>`),
      // The sources can be read, too.
      () => isWanted && setScript(''),
    )
    return () => {
      isWanted = false
    }
  }, [hasFormulas])
  return hasFormulas ? script : ''
}
