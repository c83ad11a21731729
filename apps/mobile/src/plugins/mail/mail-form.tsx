/*
 * Shows the fields of a mail card and passes every change up through `changeField`; the values
 * live with the caller, and only the state of attaching a file is kept here. The fields are split
 * by kind into recipients, an HTML body and plain inputs. The attachment rows and the pictures in
 * the text both follow from `values`, so a picture that is put into the text leaves the rows at
 * the next render without further bookkeeping.
 */
import { type RefObject, useState } from 'react'
import { View } from 'react-native'
import type { WispCardFormField, WispCardFormValues } from 'tamber-shared/card-forms'
import type { MailCard } from 'tamber-shared/mail/mail-card'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage } from '@/lib/coded-error'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import type { PickCardFile } from '../cards/plugin-card-actions'
import type { AttachedFile } from '../cards/use-card-controls'
import { usePluginFormStyles } from '../plugin-form-styles'
import { MailAttachmentRow } from './mail-attachment-row'
import { MailEditor, type MailEditorHandle } from './mail-editor'
import {
  ATTACHMENTS,
  canInsertMailImage,
  insertMailImage,
  mailPreviewImages,
  removeMailAttachment,
  visibleMailAttachments,
} from './mail-pictures'
import { PluginCardRecipients } from './recipients'
import { type FetchMailPicture, useMailPictures } from './use-mail-pictures'

export interface MailFormProps {
  mail: MailCard
  form: readonly WispCardFormField[]
  values: WispCardFormValues
  disabled: boolean
  /**
   * `beside` carries other fields that have to change in the same step as the named one.
   */
  changeField: (name: string, value: string, beside?: WispCardFormValues) => void
  /**
   * Filled by MailEditor and held by the caller, which can thus flush the last words before it
   * reads the values.
   */
  editor: RefObject<MailEditorHandle | null>
  fetchPicture?: FetchMailPicture
  /** Missing while nothing can be attached. */
  pickFile?: PickCardFile
  /**
   * Handed to `pickFile` as it is; its result is not looked at here.
   */
  deliver: (file: AttachedFile) => Promise<boolean>
  /** Where the user writes, in the window's measure. */
  onCaret?: (area: { top: number; bottom: number }) => void
}

/** A mail that waits to be sent: to whom, about what, its text as it will arrive, and what goes with it. */
export default function MailForm(props: MailFormProps) {
  const { mail, form, values, disabled, changeField, pickFile, deliver } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const [isAttaching, setAttaching] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // Previews kept with the attachments win over those of the card, so a picture attached just now
  // can be found by the name that stands in the text.
  const pictures = useMailPictures(mailPreviewImages(values, mail.images), props.fetchPicture)
  const recipients = form.filter(({ kind }) => kind === 'recipients')
  const body = form.find(({ kind }) => kind === 'mail-html')
  // Fields without a kind become plain inputs. Where there is an HTML body, the field `body` is
  // left out, as the editor writes it along with the HTML; two places to edit it would get out of
  // step. Without an HTML body it is an ordinary input.
  const plain = form.filter(({ name, kind }) => !kind && !(body && name === 'body'))
  const attachments = visibleMailAttachments(values)

  const keep = (next: WispCardFormValues) => {
    // A refused insert returns the very same object, so comparing identity is enough to skip it.
    // The whole of `next` goes along because the HTML may have changed with the list: storing one
    // without the other would leave a picture in the text that has no attachment, or the reverse.
    if (next !== values) changeField(ATTACHMENTS, next[ATTACHMENTS] ?? '[]', next)
  }
  const attach = async () => {
    // A second press while the picker is open does nothing.
    if (!pickFile || isAttaching) return
    setAttaching(true)
    setError(null)
    try {
      await pickFile(deliver)
    } catch (failure) {
      // The failure is told by its message, so the thrown text must equal this translation to
      // count as too large. Whatever else fails gets the general wording.
      const tooLarge = t('plugins.mailAttachTooLarge')
      setError(errorMessage(failure) === tooLarge ? tooLarge : t('plugins.mailAttachFailed'))
    } finally {
      // Runs after a failure too; otherwise the button would stay busy and no further file could
      // be attached.
      setAttaching(false)
    }
  }
  return (
    <View style={{ gap: spacing.sm }}>
      {mail.from ? (
        <Text style={styles.hint}>
          {mail.fromLabel} {mail.from}
        </Text>
      ) : null}
      <PluginCardRecipients
        disabled={disabled}
        fields={recipients.map((field) => ({ ...field, value: values[field.name] ?? '' }))}
        onChange={changeField}
        readOnly={mail.state === 'sent'}
      />
      {plain.map(({ name, label, multiline }) => (
        <TextInput
          key={name}
          accessibilityLabel={label}
          editable={!disabled}
          multiline={multiline}
          onChangeText={(text) => changeField(name, text)}
          placeholder={label}
          placeholderTextColor={colors.textPlaceholder}
          style={styles.input}
          testID={`plugins.card.field.${name}`}
          value={values[name] ?? ''}
        />
      ))}
      {body ? (
        <MailEditor
          ref={props.editor}
          disabled={disabled}
          html={values[body.name] ?? ''}
          onCaret={props.onCaret}
          onChange={(html, text) => changeField(body.name, html, { body: text })}
          pictures={pictures}
          title={body.label}
        />
      ) : null}
      {attachments.map((item) => (
        <MailAttachmentRow
          key={item.key}
          item={item}
          {...(!disabled && {
            // Handlers are passed while the card is enabled, and a row without handlers shows no
            // pills. Insert is offered for pictures that do not stand in the text yet.
            onRemove: () => keep(removeMailAttachment(values, ATTACHMENTS, item.key)),
            ...(canInsertMailImage(values, item) && {
              onInsert: () => keep(insertMailImage(values, ATTACHMENTS, item.key)),
            }),
          })}
        />
      ))}
      {pickFile ? (
        <MainWindowActionButton
          density="compact"
          action={{
            ...{ label: t('plugins.mailAttach'), busy: isAttaching, disabled: isAttaching },
            ...{ onPress: () => void attach(), testID: 'plugins.mail.attach' },
          }}
        />
      ) : null}
      {error ? (
        <Text accessibilityRole="alert" style={styles.error} testID="plugins.mail.attachError">
          {error}
        </Text>
      ) : null}
    </View>
  )
}
