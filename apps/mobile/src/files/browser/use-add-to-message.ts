import { useRouter } from 'expo-router'
import { useCallback } from 'react'
import { addPathToDraft } from '@/sessions/composer/drafts/add-path-to-draft'

interface NamedPath {
  kind: 'file' | 'dir'
  /** As the message will name it. */
  path: string
}

/** Puts a path into the message that is being written in the task, and leads there. */
export function useAddToMessage({ sessionId, deviceId }: { sessionId: string; deviceId: string }) {
  const router = useRouter()
  return useCallback(
    async ({ kind, path }: NamedPath) => {
      await addPathToDraft(sessionId, { type: kind, relPath: path })
      router.dismissTo({
        pathname: '/sessions/[sessionId]',
        params: { sessionId, deviceId, focusComposerRequestKey: String(Date.now()) },
      })
    },
    [sessionId, deviceId, router],
  )
}
