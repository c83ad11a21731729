import { useContext, useEffect, useState } from 'react'
import { RichContentContext } from '../../rich-text/pages/rich-content-context'

/** Whether it is this content's turn to appear. Outside a list there is nothing to wait for. */
export function useDeferredRichContent(key: string, wanted: boolean): boolean {
  const runtime = useContext(RichContentContext)
  const [grantedKey, setGrantedKey] = useState<string | null>(null)
  useEffect(() => {
    if (!wanted) return setGrantedKey(null)
    return runtime?.request(() => setGrantedKey(key))
  }, [runtime, wanted, key])
  return wanted && (!runtime || grantedKey === key)
}
