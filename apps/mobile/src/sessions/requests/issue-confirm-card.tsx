/*
 * Lets the user read, edit and submit a drafted issue report. The whole report lives in one state
 * object, begun from a kept draft or from the request, and each edit is written both to that state
 * and to the draft store. The review is recomputed from the current values at every render and
 * decides whether submitting is possible. Submitting hands one decision object to the caller,
 * which does the sending.
 */
import { useMemo, useState } from 'react'
import { ScrollView, useWindowDimensions, View } from 'react-native'
import type { InteractionRequest } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowOptionButton } from '@/ui/buttons/choice-buttons'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { buildIssueConfirmReviewPresentation } from '../conversation/requests/ask-review-presentation'
import { readIssueConfirmDraft, saveIssueConfirmDraft } from '../conversation/requests/interaction-drafts'
import { normalizeIssueConfirm } from '../conversation/requests/issue-confirm'
import { MarkdownBody } from '../conversation-view/markdown/markdown-body'
import { buildMessageContentLayout } from '../message-content-layout'
import { CardHeading } from './card-heading'
import { InteractionActions } from './interaction-actions'
import { useRequestStyles } from './request-styles'
import { ResolveButton } from './resolve-button'
import { buildInteractionTouchLayout } from './touch-layout'

interface IssueConfirmCardProps {
  request: InteractionRequest
  busy: boolean
  onDecision: (decision: object) => void
}
type Identity = UnknownRecord | null
/**
 * The editable part of the card, and also the shape in which drafts are kept; a field added here
 * needs a starting value in readReport.
 */
interface Report {
  title: string
  body: string
  type: 'bug' | 'feature'
  identity: Identity
  publicName: string
}

function readReport(request: InteractionRequest): Report {
  // A kept draft wins over the request as a whole, with no merging of fields, so edits survive
  // when the card is unmounted and shown again.
  const kept = readIssueConfirmDraft(request.requestId)
  if (kept) return kept as unknown as Report
  // May be null when the request has no usable draft. Title and body then start empty and the type
  // falls to 'bug', as it does for anything other than 'feature'.
  const draft = asRecord(request.draft)
  return {
    title: readText(draft?.title) ?? '',
    body: readText(draft?.body) ?? '',
    type: draft?.type === 'feature' ? 'feature' : 'bug',
    identity: asRecord(request.submissionIdentity),
    publicName: readText(request.suggestedPublicName) ?? '',
  }
}

/** A report that the agent drafted. Nothing is filed before the user has read it and sends it. */
export function IssueConfirmCard({ request, busy, onDecision }: IssueConfirmCardProps) {
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t, language } = useTranslation()
  const { width } = useWindowDimensions()
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth: width }), [width])
  const touchLayout = useMemo(() => buildInteractionTouchLayout({ screenWidth: width, actionCount: 1 }), [width])
  // The initializer runs once per mount, so a new request object with the same id does not
  // overwrite what the user is typing.
  const [report, setReport] = useState(() => readReport(request))
  const [editing, setEditing] = useState(false)
  const { title, body, type, identity, publicName } = report
  const env = useMemo(() => normalizeIssueConfirm(request)?.env, [request])
  // The review expects an environment in any case, so blanks stand in when the request could not
  // be normalized.
  const facts = { draft: { title, body, type }, env: env ?? { appVersion: '', platform: '', arch: '' } }
  const review = buildIssueConfirmReviewPresentation({ ...facts, uiLanguage: language })
  const text = (key: string, values?: object) => t(`interaction.issue.${key}`, { ...values })
  // Builds the full next report first, because the state and the draft store must receive the same
  // one. Changing only the title, for example, still saves body, type, identity and public name
  // along with it.
  const change = (part: Partial<Report>) => {
    const next = { ...report, ...part }
    setReport(next)
    saveIssueConfirmDraft(request.requestId, { ...next })
  }
  // Missing identities are dropped, and the chooser below appears only if two are left. With one
  // there is nothing to choose, and the report keeps the identity it started with.
  const identities = [asRecord(request.submissionIdentity), asRecord(request.githubUserIdentity)].filter((one) => !!one)
  // Governs both the public name field and whether that name is part of the decision, so a name
  // typed earlier is not sent after switching to another identity.
  const isPlatform = identity?.kind === 'platform'
  const submit = () => {
    // Checked here as well as shown on the button, so that no decision leaves while the review
    // forbids it.
    if (!review.canSubmit) return
    // Trimming happens only now: ' Crash ' is sent as 'Crash', while the field and the kept draft
    // retain the spaces. Trimming during input would swallow the space between two words as it is
    // typed.
    onDecision({
      ...{ kind: 'issue_confirm', confirmed: true, title: title.trim(), body: body.trim(), type },
      ...{ submissionIdentity: identity, uiLanguage: language, ...(isPlatform && { publicName: publicName.trim() }) },
    })
  }
  // Shared by the three text fields, so that none of them can be altered while a decision is under
  // way.
  const field = { editable: !busy, placeholderTextColor: colors.textPlaceholder }
  // The submit button stands outside the scroll view and stays visible however long the body is.
  // Both the card and the scroll view may shrink, which lets the text give way and not the button.
  return (
    <View
      style={[styles.card, { flexShrink: 1, gap: spacing.sm, paddingBottom: spacing.lg }]}
      testID="interaction.issue.card"
    >
      <ScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={{ gap: spacing.md }}
        style={{ flexShrink: 1 }}
      >
        <CardHeading
          title={editing ? text('editTitle') : title}
          kind={t('interaction.kinds.issue_confirm.label')}
          trailing={
            <MainWindowOptionButton
              label={text(editing ? 'preview' : 'edit')}
              onPress={() => setEditing(!editing)}
              testID="interaction.issue.editToggle"
            />
          }
        />
        {editing ? (
          <>
            <TextInput
              {...field}
              accessibilityLabel={text('titleLabel')}
              onChangeText={(next) => change({ title: next })}
              placeholder={text('titleLabel')}
              style={styles.input}
              testID="interaction.issue.title"
              value={title}
            />
            <TextInput
              {...field}
              multiline
              accessibilityLabel={text('bodyLabel')}
              onChangeText={(next) => change({ body: next })}
              placeholder={text('bodyLabel')}
              style={[styles.planEditor, { minHeight: 180, textAlignVertical: 'top' }]}
              testID="interaction.issue.body"
              value={body}
            />
            <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }}>
              {(['bug', 'feature'] as const).map((kind) => (
                <MainWindowOptionButton
                  key={kind}
                  label={text(kind)}
                  selected={type === kind}
                  onPress={() => change({ type: kind })}
                />
              ))}
            </View>
          </>
        ) : (
          <MarkdownBody layout={layout} text={body} />
        )}
        {identities.length > 1 ? (
          <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }}>
            {identities.map((one) => (
              <MainWindowOptionButton
                key={String(one.kind)}
                label={text('sentAs', { login: readName(one.login) ?? '' })}
                selected={one.kind === identity?.kind}
                onPress={() => change({ identity: one })}
                testID={`interaction.issue.identity.${String(one.kind)}`}
              />
            ))}
          </View>
        ) : null}
        {isPlatform ? (
          <View style={{ gap: spacing.xs }}>
            <Text style={styles.kind}>{text('publicName')}</Text>
            <TextInput
              {...field}
              accessibilityLabel={text('publicName')}
              onChangeText={(next) => change({ publicName: next })}
              style={styles.input}
              testID="interaction.issue.publicName"
              value={publicName}
            />
          </View>
        ) : null}
        <Text style={styles.detail}>{[text(type), review.envLabel].filter(Boolean).join(' · ')}</Text>
      </ScrollView>
      <InteractionActions>
        <ResolveButton
          busy={busy}
          invalidReason={review.canSubmit ? null : review.summary.title}
          label={text('submit')}
          onPress={submit}
          requestId={request.requestId}
          testID="interaction.issue.submit"
          touchStyle={{ minHeight: touchLayout.actionButtonMinHeight }}
          variant="primary"
        />
      </InteractionActions>
    </View>
  )
}
