/*
 * Draws the grid cell of an entry according to its kind: a folder sign, a picture, the first lines
 * of a text, or a tile for its type. Pictures and texts come through the same preview hook from
 * two different sources. Both fall back to the type tile while nothing is loaded and when there is
 * no preview, so a cell is never blank.
 */
import { Folder } from 'lucide-react-native'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, monoFont, radius, spacing, typeScale } from '@/theme/tokens'
import { DeviceImage } from '@/ui/pictures/device-image'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { FILE_VISUAL_LABELS, getFileVisualKind } from '@/ui/pictures/file-visual-kind'
import { Text } from '@/ui/text/text'
import { documentSnippets } from './document-snippets'
import { type FileBrowserItem, fileThumbKind } from './file-browser-items'
import { type PreviewedFile, useFilePreview } from './file-previews'
import { fileThumbnails } from './file-thumbnails'

const SNIPPET_LINES = 9

/** What stands for a file in the grid. */
export function FileThumb({ item, ...source }: Omit<PreviewedFile, 'item'> & { item: FileBrowserItem }) {
  const { colors } = useTheme()
  // A new object on every render, which is harmless: the preview hook's effect depends on a string
  // made of folder, path and modification time, not on this object.
  const file = { ...source, item }
  const thumb = fileThumbKind(item)
  // Pictures and texts have components of their own because each calls the hook with its own
  // source; folders and plain types thus start no load.
  if (thumb === 'image') return <PictureThumb file={file} name={item.name} />
  if (thumb === 'doc') return <RealDocThumb file={file} name={item.name} />
  if (thumb === 'type') return <FileTypeTile name={item.name} />
  return (
    <Folder size={iconSize.hero} strokeWidth={iconStroke.thin} color={colors.textTertiary} fill={colors.surfaceChip} />
  )
}

function PictureThumb({ file, name }: { file: PreviewedFile; name: string }) {
  const styles = useThemedStyles(createStyles)
  const uri = useFilePreview(fileThumbnails, file)
  // No address can mean still waiting, failed or without a thumbnail; the tile looks the same for
  // all three.
  return uri ? <DeviceImage uri={uri} style={styles.picture} /> : <FileTypeTile name={name} />
}

function RealDocThumb({ file, name }: { file: PreviewedFile; name: string }) {
  const styles = useThemedStyles(createStyles)
  const snippet = useFilePreview(documentSnippets, file)
  // A text of nothing but blanks would look like an empty page, so it gets the tile too.
  if (!snippet?.trim()) return <FileTypeTile name={name} />
  // Splitting bounds the lines handed to layout, and numberOfLines bounds those that wrapping
  // adds: a file of 40 short lines is cut to 9 by the first, one long line by the second.
  return (
    <View aria-hidden style={styles.page}>
      <Text allowFontScaling={false} numberOfLines={SNIPPET_LINES} style={styles.snippet}>
        {snippet.split('\n', SNIPPET_LINES).join('\n')}
      </Text>
    </View>
  )
}

/** The sign of a type of files, with a short word for it. */
export function FileTypeTile({ name, mimeType }: { name: string; mimeType?: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const label = FILE_VISUAL_LABELS[getFileVisualKind({ name, mimeType })]
  return (
    <View aria-hidden style={styles.tile}>
      <FileTypeIcon
        name={name}
        mimeType={mimeType}
        size={iconSize.hero}
        strokeWidth={iconStroke.thin}
        color={colors.textTertiary}
      />
      {label ? <Text style={styles.label}>{label}</Text> : null}
    </View>
  )
}

/**
 * Snippet text ignores the system's font scaling, so nine lines of height 10 take 90 at most; what
 * exceeds the cell is hidden by the page.
 */
const createStyles = (colors: Palette) =>
  ({
    picture: { width: '100%', height: '100%', borderRadius: radius.control },
    page: {
      alignSelf: 'stretch',
      flex: 1,
      overflow: 'hidden',
      padding: spacing.sm,
      borderRadius: radius.control,
      backgroundColor: colors.surfaceChip,
    },
    snippet: { fontFamily: monoFont, fontSize: 7, lineHeight: 10, color: colors.textPrimary },
    tile: { alignItems: 'center', gap: 2 },
    label: { fontSize: typeScale.micro, color: colors.textTertiary },
  }) as const
