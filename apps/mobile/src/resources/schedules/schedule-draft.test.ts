/*
 * Follows drafts through editing, validation and the building of the input for the computer, with
 * their timing, bound tasks, templates and deadlines. Most cases start from one valid draft and
 * change just the members they are about. The updaters are run for real, so a case also pins how
 * their results fit the functions that read them afterwards.
 */
import { describe, expect, it } from 'vitest'
import { resolveMobileScheduleBinding, updateDraftBoundSessionId, updateDraftSessionMode } from './schedule-binding'
import { formatScheduleDeadline, parseScheduleDeadline } from './schedule-deadline'
import { createMobileScheduleDraft, type MobileScheduleDraft, updateDraftCronExpr } from './schedule-draft'
import {
  applyScheduleWireCompat,
  buildMobileScheduleInput,
  ScheduleModelSelectionUnsupportedError,
} from './schedule-input'
import { applyMobileTemplateParams, applyTemplateToMobileScheduleDraft } from './schedule-templates'
import { validateMobileScheduleDraft } from './schedule-validation'

/**
 * A new draft has neither name nor prompt, so both are filled in here; a case that expects a
 * complaint about one field then meets no other first.
 */
const draft = (change: Partial<MobileScheduleDraft> = {}): MobileScheduleDraft => ({
  ...createMobileScheduleDraft(),
  name: 'Water',
  prompt: 'Read the meter',
  ...change,
})
/**
 * A computer with none of the optional abilities, which makes applyScheduleWireCompat take its
 * most restrictive course.
 */
const OLD = {
  supportsAgentDeviceSelection: false,
  supportsPreRunHook: false,
  supportsModelSelection: false,
  supportsIntervalNullClear: false,
}

describe('an interval in minutes', () => {
  // The last value is 23 hours, 1380 / 60, and becomes a step in the hour field. The padded ' 15 '
  // shows that blanks around the number do no harm.
  it.each([
    ['1', '* * * * *'],
    [' 15 ', '*/15 * * * *'],
    ['60', '0 * * * *'],
    ['1380', '0 */23 * * *'],
  ])('%s becomes the timetable %s, whatever was typed there', (intervalMinutes, cronExpr) => {
    const typed = draft({ intervalMinutes })
    expect(validateMobileScheduleDraft(typed)).toBeNull()
    // Number() ignores the blanks as well, so ' 15 ' is expected as 15 * 60,000 = 900,000
    // milliseconds.
    expect(buildMobileScheduleInput(typed)).toMatchObject({ cronExpr, intervalMs: Number(intervalMinutes) * 60_000 })
  })

  // Being whole and positive is not enough: 7 and 90 are refused, and so is 1440, a full 24 hours,
  // although 23 hours pass above.
  it.each(['7', '90', '1440', '0', '-5', '2.5', 'ten'])('%s is refused', (intervalMinutes) => {
    expect(validateMobileScheduleDraft(draft({ intervalMinutes }))?.field).toBe('intervalMinutes')
  })

  it('that the phone cannot express goes back unchanged until the timing is touched', () => {
    // 420,000 ms are 7 minutes, one of the refused values. The draft shows no minutes for it but
    // keeps the number in sourceIntervalMs.
    const loaded = createMobileScheduleDraft({
      name: 'Seven',
      prompt: 'x',
      intervalMs: 420_000,
      cronExpr: '*/7 * * * *',
    })
    expect(loaded.intervalMinutes).toBe('')
    expect(buildMobileScheduleInput(loaded).intervalMs).toBe(420_000)
    // Changing the timetable sets intervalMinutesTouched, and from then on the stored interval
    // must be cleared with an explicit null instead of being sent back.
    const touched = buildMobileScheduleInput(updateDraftCronExpr(loaded, '0 8 * * *'))
    expect(touched).toMatchObject({ intervalMs: null, cronExpr: '0 8 * * *' })
    // That null is left out for a computer that does not support clearing by null.
    expect(applyScheduleWireCompat(touched, OLD)).not.toHaveProperty('intervalMs')
  })
})

describe('a bound task', () => {
  it('that has not been picked never reaches the computer', () => {
    // With no target yet, the switch puts the pending marker into targetSessionId. Validation has
    // to stop there, and the input must not carry the marker even if it is built regardless.
    const pending = updateDraftSessionMode(draft(), 'bound')
    expect(validateMobileScheduleDraft(pending)?.field).toBe('targetSessionId')
    expect(buildMobileScheduleInput(pending)).not.toHaveProperty('targetSessionId')
    expect(updateDraftSessionMode(pending, 'persistent').targetSessionId).toBe('')
  })

  it('keeps its own model and folder unless a model was chosen', () => {
    // No model was chosen, so the draft takes over 'pi' from the bound task in place of its
    // default agent.
    const bound = updateDraftBoundSessionId(draft({ workspaceKind: 'project', workingDir: '/a' }), 's1', 'pi')
    const input = buildMobileScheduleInput(bound)
    expect(input).toMatchObject({ targetSessionId: 's1', agentKind: 'pi', useWorktree: false })
    // Absent and empty differ: absent members leave the task's own settings alone, while the
    // explicit choice in the next step does send model and effort.
    for (const member of ['model', 'effort', 'workingDir']) expect(input).not.toHaveProperty(member)
    expect(buildMobileScheduleInput({ ...bound, modelAgentKind: 'pi' })).toMatchObject({ model: '', effort: '' })
  })

  it('is looked up once for its agent', async () => {
    // Persistent on purpose: recording the agent clears that flag on the way, and the result must
    // still have it.
    const bound = draft({ targetSessionId: 's1', persistentSession: true })
    const resolved = await resolveMobileScheduleBinding(bound, async () => ({ agentKind: 'cc' }))
    expect(resolved).toMatchObject({
      boundAgent: { sessionId: 's1', agentKind: 'claude-code' },
      persistentSession: true,
    })
    // This lookup rejects, so a second question would fail the test. The same object must come
    // back, not an equal copy.
    const again = resolveMobileScheduleBinding(resolved, () => Promise.reject(new Error('asked again')))
    expect(await again).toBe(resolved)
  })
})

it('an older computer gets what it understands, or nothing', () => {
  const chosen = buildMobileScheduleInput(draft({ agentKind: 'codex', modelAgentKind: 'codex', model: 'm' }))
  expect(applyScheduleWireCompat(chosen, OLD)).toMatchObject({ agentKind: 'codex', model: 'm' })
  expect(applyScheduleWireCompat(chosen, OLD)).not.toHaveProperty('modelAgentKind')
  // Naming a computer for the model is refused with an error, whereas modelAgentKind alone is
  // dropped quietly.
  const elsewhere = { ...chosen, modelAgentDeviceId: '' }
  expect(() => applyScheduleWireCompat(elsewhere, OLD)).toThrow(ScheduleModelSelectionUnsupportedError)
})

describe('a template', () => {
  const parameters = [{ key: 'a', type: 'string', required: true, default: 'x' }]

  it('fills what it declares, and never what was filled in', () => {
    // The placeholder b is not declared, so it stays as written. In the next step the inserted
    // value looks like a placeholder itself and must not be expanded a second time.
    expect(applyMobileTemplateParams('{{a}} {{b}}', {}, parameters)).toBe('x {{b}}')
    expect(applyMobileTemplateParams('{{a}}', { a: '{{a}}' }, parameters)).toBe('{{a}}')
    expect(() => applyMobileTemplateParams('{{a}}', {}, [{ key: 'a', type: 'string', required: true }])).toThrow('a')
  })

  it('of another agent leaves no model behind', () => {
    const before = draft({ model: 'opus', modelAgentKind: 'claude-code', modelAgentDeviceId: 'mac' })
    const after = applyTemplateToMobileScheduleDraft(before, { id: 't', name: 'T', prompt: 'p', agentKind: 'codex' })
    expect(after).toMatchObject({ agentKind: 'codex', modelAgentKind: 'codex', model: '', modelAgentDeviceId: '' })
  })
})

it('a deadline keeps its seconds while its minute stays, and knows the calendar', () => {
  // Months count from zero, so 2 is March. The time is built from local parts, which keeps the
  // expected text the same in any time zone.
  const time = new Date(2026, 2, 9, 17, 5, 42).getTime()
  expect(formatScheduleDeadline(time)).toBe('2026-03-09T17:05')
  // The minute is unchanged, so the previous time returns with its 42 seconds; 17:06 is another
  // minute and starts at second zero.
  expect(parseScheduleDeadline('2026-03-09 17:05', time)).toBe(time)
  expect(parseScheduleDeadline('2026-03-09 17:06', time)).toBe(new Date(2026, 2, 9, 17, 6).getTime())
  // It has the right form, but there is no 30 February: the result does not format back to the
  // same text and is refused.
  expect(parseScheduleDeadline('2026-02-30 10:00')).toBeNaN()
  expect(parseScheduleDeadline(' ')).toBeNull()
})
