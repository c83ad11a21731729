/*
 * Draws the icon that matches a file's name or MIME type. The kind is worked out elsewhere, turned
 * into a glyph name and looked up here among the imported icon components.
 */
import {
  Database,
  File,
  FileArchive,
  FileAudio,
  FileChartColumn,
  FileCode,
  FileImage,
  FileSpreadsheet,
  FileText,
  FileVideo,
  type LucideIcon,
  type LucideProps,
} from 'lucide-react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { FILE_VISUAL_GLYPHS, getFileVisualKind } from './file-visual-kind'

/**
 * Keyed by the glyph names in use, so a new name there fails to compile until its component is
 * added here.
 */
const GLYPHS: Record<(typeof FILE_VISUAL_GLYPHS)[keyof typeof FILE_VISUAL_GLYPHS], LucideIcon> = {
  Database,
  File,
  FileArchive,
  FileAudio,
  FileChartColumn,
  FileCode,
  FileImage,
  FileSpreadsheet,
  FileText,
  FileVideo,
}

/** The glyph itself, for callers that draw it with properties of their own. */
export function pickFileIcon(name?: string, mimeType?: string): LucideIcon {
  return GLYPHS[FILE_VISUAL_GLYPHS[getFileVisualKind({ name: name ?? '', mimeType })]]
}

/**
 * Properties from the caller override the default size, colour and stroke, but a style replaces
 * the default one whole, and accessible stays false whatever is passed.
 */
export function FileTypeIcon({ name, mimeType, ...props }: { name?: string; mimeType?: string } & LucideProps) {
  const { colors } = useTheme()
  const Glyph = pickFileIcon(name, mimeType)
  return (
    <Glyph
      size={iconSize.sm}
      color={colors.textSecondary}
      strokeWidth={iconStroke.regular}
      style={{ flexShrink: 0 }}
      {...props}
      accessible={false}
    />
  )
}
