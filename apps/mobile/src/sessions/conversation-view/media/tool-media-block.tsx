import { useMemo } from 'react'
import { View } from 'react-native'
import { buildMessageContentLayout } from '../../message-content-layout'
import { buildFilePayload, buildMediaPayload } from '../../presentation/message-payload'
import { FileChip } from '../bubble/attachment-strip'
import type { RowProps } from '../row-actions'
import { MediaPreview } from './media-preview'

const byUrl = <Item extends { url: string }>(items: readonly Item[]) => [
  ...new Map(items.map((item) => [item.url, item])).values(),
]
const nameOf = (url: string) => url.split('/').at(-1) || url

/** What a run of tools made: pictures, films, recordings and files. */
export function ToolMediaBlock({ item, actions }: RowProps<'tool_media'>) {
  const { tools } = item
  const { screenWidth, onOpenPayload } = actions
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const { media, files } = useMemo(
    () => ({
      media: byUrl(tools.flatMap((tool) => tool.media ?? [])),
      files: byUrl(tools.flatMap((tool) => tool.files ?? [])),
    }),
    [tools],
  )
  if (media.length === 0 && files.length === 0) return null
  return (
    <View style={{ gap: layout.attachmentGap, alignItems: 'flex-start' }} testID="message.toolMediaBlock">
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
