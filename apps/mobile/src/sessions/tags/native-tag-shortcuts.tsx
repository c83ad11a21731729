import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTaskTagName } from '@/labels/tasks/tag-face'
import { useStore } from '@/lib/use-store'
import { spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import type { RemoteSession } from '../store/remote-session'
import { TagSwatch } from './tag-swatch'
import { useTaskTagsEditor } from './use-task-tags-editor'

const MOST_SHORTCUTS = 7
const SWATCH = 28

/** The first tags of a task's computer, put on and taken off with one tap. Another task needs shortcuts of its own. */
export function NativeTagShortcuts({ session }: { session: RemoteSession }) {
  const { t } = useTranslation()
  const nameOf = useTaskTagName()
  const deviceId = session.canonicalDeviceId || session.deviceLinkDeviceId || ''
  const editor = useTaskTagsEditor(session, deviceId, !deviceId)
  const { catalogue, own, isBusy, error } = useStore(editor.state)
  // Tags that come late wait for the next time: they would move the rows of the menu from under the finger.
  const [isShown] = useState(catalogue.length > 0)
  const [isUsed, setUsed] = useState(false)
  if (!isShown || catalogue.length === 0) return null
  return (
    <View>
      <View style={{ flexDirection: 'row', justifyContent: 'center', gap: spacing.xs }}>
        {catalogue.slice(0, MOST_SHORTCUTS).map((tag) => {
          const isOwn = own.some(({ id }) => id === tag.id)
          return (
            <Touchable
              key={tag.id}
              accessibilityLabel={nameOf(tag)}
              accessibilityState={{ selected: isOwn }}
              disabled={isBusy}
              onPress={() => {
                setUsed(true)
                void editor.toggle(tag)
              }}
              testID={`home.sessionActions.tag.${tag.id}`}
              style={{ flex: 1, maxWidth: 52, height: 52, alignItems: 'center', justifyContent: 'center' }}
            >
              <TagSwatch color={tag.color} checked={isOwn} size={SWATCH} />
            </Touchable>
          )
        })}
      </View>
      {isUsed && error ? <ContextSheetNote text={t(`taskTags.${error}`)} /> : null}
    </View>
  )
}
