/*
 * Gives the cards inside it the file paths of their session and draws the host of the payload
 * viewer after them. The viewer gets its files, previews and remote media through the functions
 * that useConversationFiles returns for this device, session and working directory.
 */
import type { ReactNode } from 'react'
import { usePayloadViewer } from '../conversation-view/payload/use-payload-viewer'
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
  const { paths, readFile, fileOf, onResolveRemoteMedia } = useConversationFiles(place, undefined)
  const viewer = usePayloadViewer({ fileOf, onReadTextFilePreview: readFile, onResolveRemoteMedia })
  return (
    <ChatFilePathContext value={paths}>
      {children}
      {viewer.host}
    </ChatFilePathContext>
  )
}
