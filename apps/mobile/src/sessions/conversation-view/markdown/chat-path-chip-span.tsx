/*
 * Draws a path from a text either as plain words or as a link that can be touched. The path is
 * resolved against the working directory from the context, and a verdict on it is looked up under
 * a key made of device, directory and path. Verdict, shape and the way it was written decide
 * whether a chip is drawn. A touch builds a target and passes it to one of the context's handlers.
 */
import { useContext } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { useIsShown } from '@/lib/use-is-shown'
import { textLongPress } from '@/platform/touch/text-long-press'
import { Text } from '@/ui/text/text'
import { ChatFilePathContext, type ChatPathTarget } from '../../rich-text/links/chat-file-path-context'
import { type ChatPathCandidate, canOpenChatPathChip } from '../../rich-text/links/chat-path-links'
import { type RemotePathVerdict, remotePathVerdictKey } from '../../rich-text/links/path-verdicts'
import { useRemotePathVerdict } from '../../rich-text/links/use-path-verdict'
import { resolveChatAbsPath, toWorkdirRel } from '../../rich-text/links/workdir-paths'

interface ChatPathChipSpanProps {
  candidate: ChatPathCandidate | null
  display: string
  chipStyle: StyleProp<TextStyle>
  plainStyle?: StyleProp<TextStyle>
  streaming?: boolean
  /** Written as a link: shown as one before the computer has said what is there. */
  explicitLink?: boolean
}

/**
 * Without a verdict neither shape passes. An ambiguous one needs a firm 'file' or 'directory'; any
 * other is refused only by 'nonfile'.
 */
function allowsChip(verdict: RemotePathVerdict | undefined, isAmbiguous: boolean): boolean {
  if (isAmbiguous) return verdict === 'file' || verdict === 'directory'
  return verdict !== undefined && verdict !== 'nonfile'
}

/** A path in a text: a way to the file once the computer has found one there, else only words. */
export function ChatPathChipSpan(props: ChatPathChipSpanProps) {
  const { candidate, display, chipStyle, plainStyle, streaming = false, explicitLink = false } = props
  const files = useContext(ChatFilePathContext)
  const absPath = files && candidate ? resolveChatAbsPath(candidate.href, files.workdir) : null
  // Null without a context, a candidate or a resolved path. The hooks below still run with it,
  // since the early return may only come after them.
  const key = files && absPath !== null ? remotePathVerdictKey(files.deviceId, files.workdir, absPath) : null
  const isShown = useIsShown(key)
  // While the text streams the hook gets no function to ask with.
  const verdict = useRemotePathVerdict(key, absPath, streaming ? undefined : files?.statPath)

  if (!files || !candidate || absPath === null) return <Text style={plainStyle}>{display}</Text>
  const relPath = toWorkdirRel(files.workdir, absPath)
  // The verdict outranks the shape: a path written like a directory is still a file once the
  // verdict says 'file'.
  const isDirectory = verdict === 'directory' || (verdict !== 'file' && candidate.directoryShape)
  const kind = isDirectory ? 'directory' : 'file'
  const isChip = explicitLink || allowsChip(verdict, candidate.ambiguousShape)
  if (!isChip || !canOpenChatPathChip(kind, relPath)) return <Text style={plainStyle}>{display}</Text>

  const activate = async (act: (target: ChatPathTarget) => void) => {
    let found: ChatPathTarget['kind'] = kind
    if (explicitLink) {
      // A link may be touched before any verdict is in, so the path is asked about at that moment.
      // A failed request gives null and keeps the kind that was drawn.
      const now = await files.statPath(absPath).catch(() => null)
      if (!isShown()) return
      if (now?.kind === 'dir') found = 'directory'
      if (now?.kind === 'file') found = 'file'
    }
    // Checked again because the answer may have turned a file into a directory or the other way
    // round.
    if (!canOpenChatPathChip(found, relPath)) return
    // A line makes sense only in a file; without one the target has no such property at all.
    const line = found === 'file' ? candidate.line : undefined
    act({ kind: found, relPath, absPath, ...(line !== undefined && { line }) })
  }
  const { onOpenPath, onLongPressPath } = files
  return (
    <Text
      accessibilityRole="link"
      {...textLongPress(onLongPressPath && (() => void activate(onLongPressPath)))}
      onPress={() => void activate(onOpenPath)}
      style={chipStyle}
      testID="message.markdownPathChip"
    >
      {display}
    </Text>
  )
}
