/*
 * Gathers what a run of tools produced and draws it as one column: plugin cards first, then file
 * chips, then media previews. The lists are derived from the item's tools in memos, and files and
 * media are each reduced to one entry per address, which also serves as the React key. The
 * addresses of the files also go to the cards as excluded, together with those found in the tools'
 * secondary bodies.
 */
import { useMemo } from 'react'
import { View } from 'react-native'
import { extractPayloadToolResultMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import { dedupeToolMediaByUrl } from '../../conversation/items/linear-items'
import { buildMessageContentLayout } from '../../message-content-layout'
import { buildFilePayload, buildMediaPayload } from '../../presentation/messages/message-payload'
import { FileChip } from '../bubble/attachment-strip'
import type { RowProps } from '../row-actions'
import { MediaPreview } from './media-preview'
import { PluginResultCard } from './plugin-result-card'

/**
 * 'out/plot.png' gives 'plot.png'. An address ending in a slash has an empty last part, so the
 * whole address is used instead.
 */
const nameOf = (url: string) => url.split('/').at(-1) || url

/** What a run of tools made: what their plugins show, files, pictures, films and recordings. */
export function ToolMediaBlock({ item, actions }: RowProps<'tool_media'>) {
  const { tools } = item
  const { screenWidth, onOpenPayload } = actions
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const { media, files } = useMemo(
    () => ({
      media: dedupeToolMediaByUrl(tools.flatMap((tool) => tool.media ?? [])),
      files: dedupeToolMediaByUrl(tools.flatMap((tool) => tool.files ?? [])),
    }),
    [tools],
  )
  const cards = useMemo(() => {
    // Keyed by call, so an id named by several tools gives one card, with the session named last.
    // A tool without a session id adds none.
    const sessionOf = new Map<string, string>()
    for (const { cardIds = [], source } of tools)
      for (const callId of cardIds) if (source.sessionId) sessionOf.set(callId, source.sessionId)
    return [...sessionOf].map(([callId, sessionId]) => ({ callId, sessionId }))
  }, [tools])
  const excludedUrls = useMemo(
    () => [
      ...tools.flatMap(({ secondaryBody }) => extractPayloadToolResultMedia(secondaryBody ?? '').map(({ url }) => url)),
      ...files.map(({ url }) => url),
    ],
    [tools, files],
  )
  // Stands after the hooks, since React needs them to run in the same order on each render.
  if (media.length === 0 && files.length === 0 && cards.length === 0) return null
  return (
    <View style={{ gap: layout.attachmentGap, alignItems: 'flex-start' }} testID="message.toolMediaBlock">
      {cards.map((card) => (
        <PluginResultCard key={card.callId} {...card} actions={actions} excludedUrls={excludedUrls} layout={layout} />
      ))}
      {files.map(({ url, title }) => (
        <FileChip
          key={url}
          layout={layout}
          name={title}
          path={url}
          onOpen={onOpenPayload && (() => onOpenPayload(buildFilePayload(title, url)))}
        />
      ))}
      {media.map((entry) => {
        // The same label goes to the preview and to the payload that opens from it.
        const label = entry.title || nameOf(entry.url)
        return (
          <MediaPreview
            key={entry.url}
            label={label}
            layout={layout}
            media={entry}
            onOpen={onOpenPayload && (() => onOpenPayload(buildMediaPayload(entry, label)))}
            variant={entry.kind === 'image' ? 'attachment' : 'card'}
          />
        )
      })}
    </View>
  )
}
