import { type ReactNode, useState } from 'react'
import { MessagePayloadModal } from '../conversation-view/payload/message-payload-modal'
import type { MessagePayload } from '../presentation/messages/message-payload'
import { ChatFilePathContext } from '../rich-text/links/chat-file-path-context'
import { useConversationFiles } from '../session-screen/use-conversation-files'

interface RequestFilesProps {
  deviceId: string
  sessionId: string
  workdir: string
  children: ReactNode
}

/** Lets the user look at the files that a request names before deciding. */
export function RequestFiles({ children, ...place }: RequestFilesProps) {
  const [payload, setPayload] = useState<MessagePayload | null>(null)
  const { paths, readFile, share, onResolveRemoteMedia } = useConversationFiles(place, setPayload, undefined)
  return (
    <ChatFilePathContext value={paths}>
      {children}
      <MessagePayloadModal
        payload={payload}
        onClose={() => setPayload(null)}
        onReadTextFilePreview={readFile}
        onResolveRemoteMedia={onResolveRemoteMedia}
        onShareFile={share}
      />
    </ChatFilePathContext>
  )
}
