import { useMemo } from 'react'
import { type StyleProp, type TextStyle, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { MessageContentLayout } from '../../message-content-layout'
import { splitAtPictures } from '../../rich-text/markdown/picture-parts'
import type { TextRunBlock } from '../../rich-text/markdown/text-runs'
import { MarkdownPicture } from './markdown-picture'
import { MarkdownTextRun } from './markdown-text-run'
import { usePictureAddress } from './use-picture-address'

interface MarkdownFlowProps {
  block: TextRunBlock
  layout: MessageContentLayout
  selectable: boolean
  textStyle?: StyleProp<TextStyle>
}

/** A text with pictures in it: they stand between its lines, small ones side by side. */
export function MarkdownFlow({ block, layout, selectable, textStyle }: MarkdownFlowProps) {
  const addressOf = usePictureAddress()
  const parts = useMemo(
    () => splitAtPictures(block.inlines, ({ url }) => addressOf(url) !== null),
    [block.inlines, addressOf],
  )
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: layout.mediaGap }}>
      {withKeys(parts, ({ kind }) => kind).map(({ key, item }, index) =>
        item.kind === 'picture' ? (
          <MarkdownPicture
            key={`${key}:${item.image.url}`}
            image={item.image}
            url={addressOf(item.image.url) ?? item.image.url}
          />
        ) : (
          <View key={key} style={{ width: '100%' }}>
            <MarkdownTextRun
              blocks={[{ ...block, inlines: item.inlines, ...(index > 0 && { textRunContinuation: true }) }]}
              layout={layout}
              selectable={selectable}
              textStyle={textStyle}
            />
          </View>
        ),
      )}
    </View>
  )
}
