/*
 * Keeps the tags of one session and of its computer in a store, and turns edits into requests to
 * that computer. The actions go through run, which sends the request, reads the answer and adopts
 * it unless it has become stale. News from outside comes in through noteCatalogue and noteOwn,
 * which raise version counters so that an older answer cannot overwrite it. A failed request does
 * not reject: the caller gets null or false and the state gets an error.
 */
import {
  sameTaskTags,
  type TaskTagCatalog,
  taskTagCacheGeneration,
  writeTaskTagCatalog,
} from '@/device-link/provider/task-tag-catalog'
import { reconcileTaskTags, taskTagEditRevision, taskTagErrorKey } from '@/labels/tasks/task-tag-texts'
import { normalizeTaskTags, TASK_TAG_COLORS, type TaskTag } from '@/labels/tasks/task-tags'
import { asRecord, readText } from '@/lib/read-record'
import { createStore } from '@/lib/store'

const MAX_TAGS = 256
/** What a computer knows that does not name its colours. */
const FIRST_COLORS = TASK_TAG_COLORS.slice(0, 7)

export type TagRequest = { action: string } & Record<string, unknown>
interface TagAnswer {
  tags: TaskTag[]
  /**
   * Null when the answer has no entry for this session, which leaves the shown tags alone; an
   * empty list means the task has none.
   */
  own: TaskTag[] | null
  taskCount: number | null
}

export interface TaskTagsState {
  /** All tags of the computer. */
  catalogue: readonly TaskTag[]
  /** Those of the task. */
  own: readonly TaskTag[]
  supportedColors: readonly string[]
  isLoaded: boolean
  /**
   * Quiet requests, such as load, do not set this, so controls stay usable while the list is
   * fetched.
   */
  isBusy: boolean
  /** The text under "taskTags." that says what went wrong. */
  error: string | null
}

interface Source {
  sessionId: string
  deviceId: string
  ownerId: string
  /** Asks the computer; throws at once while it cannot be reached. */
  execute: (request: TagRequest) => Promise<unknown>
  isReadOnly: () => boolean
}

/**
 * The tags of one task and of its computer. What the computer tells by itself is newer than the answer to a question that
 * was asked before.
 */
export class TaskTagsEditor {
  readonly state
  private readonly source: Source
  /**
   * The catalogue as last told. It differs from the one in the state while a reorder waits, since
   * the state already shows the wanted order.
   */
  private latest: readonly TaskTag[]
  /**
   * Numbers the requests; an answer counts only if no later request has been started.
   */
  private requests = 0
  /**
   * Raised by news from outside and not by adopted answers. A request remembers the value it
   * started with, and a difference afterwards means its answer is the older one.
   */
  private catalogueVersion = 0
  private ownVersion = 0
  private isClosed = false

  constructor(source: Source, known: TaskTagCatalog | undefined, own: readonly TaskTag[]) {
    this.source = source
    this.latest = known?.tags ?? []
    this.state = createStore<TaskTagsState>({
      ...{ catalogue: this.latest, own, supportedColors: known?.supportedColors ?? FIRST_COLORS },
      ...{ isLoaded: known !== undefined, isBusy: false, error: null },
    })
  }

  /**
   * Undoes close, so the same editor can be used again. A request still waiting then counts again
   * too, if it is the latest.
   */
  open(): void {
    this.isClosed = false
  }
  /** What is still on its way changes nothing any more. */
  close(): void {
    this.isClosed = true
  }

  noteCatalogue(tags: unknown): void {
    this.catalogueVersion++
    this.latest = normalizeTaskTags(tags, MAX_TAGS)
    // The task's tags are matched to the new catalogue without raising ownVersion, so a waiting
    // answer may still replace them.
    this.change({ catalogue: this.latest, own: reconcileTaskTags(this.state.get().own, this.latest), isLoaded: true })
  }

  /** The task's tags as its list has them now. */
  noteOwn(tags: readonly TaskTag[]): void {
    // An equal list is no news. Raising the version for it would make a waiting answer lose its
    // tags for the task.
    if (sameTaskTags(this.state.get().own, tags)) return
    this.ownVersion++
    this.change({ own: tags })
  }

  load = (): Promise<TagAnswer | null> => this.run({ action: 'get', sessionIds: [this.source.sessionId] }, true)

  toggle(tag: TaskTag): Promise<TagAnswer | null> {
    const isOwn = this.state.get().own.some(({ id }) => id === tag.id)
    return this.run({ action: isOwn ? 'detach' : 'attach', ...this.on(tag) })
  }

  /** The new tag is put on the task too; false leaves the user where he can try again. */
  async create(name: string, color: string): Promise<boolean> {
    const answer = await this.run({ action: 'create', name, color })
    if (!answer) return false
    // Looked up by the trimmed name, as " Night " comes back as "Night". If the answer has no such
    // tag, nothing is attached and the result is still true.
    const created = answer.tags.find((tag) => tag.name === name.trim())
    return !created || (await this.run({ action: 'attach', ...this.on(created) })) !== null
  }

  async update(tag: TaskTag, shownName: string, name: string, color: string): Promise<boolean> {
    // The form shows 'none' as white. Saving that unchanged must not send a colour the computer
    // does not support; where white is supported, it is sent.
    const isStillColourless = tag.color === 'none' && color === 'white'
    const keepsColor = isStillColourless && !this.state.get().supportedColors.includes('white')
    const answer = await this.run({
      ...{ action: 'update', tagId: tag.id, revision: taskTagEditRevision(tag, this.latest) },
      ...(name !== shownName && { name, nameCustomized: true }),
      ...(!keepsColor && { color }),
    })
    return answer !== null
  }

  /** How many tasks would lose the tag; null when the computer does not say. */
  async countTasks(tag: TaskTag): Promise<number | null> {
    return (await this.run({ action: 'previewDelete', tagId: tag.id }))?.taskCount ?? null
  }

  async remove(tag: TaskTag): Promise<boolean> {
    const revision = taskTagEditRevision(tag, this.latest)
    return (await this.run({ action: 'delete', tagId: tag.id, revision })) !== null
  }

  /**
   * The target is the index in the finished list: a moved to 2 in a, b, c leaves b, c and is put
   * in at 2, giving b, c, a. A caller may pass the order it started from instead of the one shown
   * now.
   */
  async reorder(tagId: string, target: number, expectedOrder = this.state.get().catalogue.map(({ id }) => id)) {
    const from = expectedOrder.indexOf(tagId)
    if (from < 0 || target < 0 || target >= expectedOrder.length || target === from) return
    const tagIds = expectedOrder.filter((id) => id !== tagId)
    tagIds.splice(target, 0, tagId)
    const before = this.state.get().catalogue
    const version = this.catalogueVersion
    // Shown before the computer agrees. An id that is no longer in the catalogue drops out.
    this.change({ catalogue: tagIds.flatMap((id) => before.find((tag) => tag.id === id) ?? []) })
    const answer = await this.run({ action: 'reorder', tagIds, expectedOrder })
    // The old order comes back only if no newer catalogue has arrived, which it would otherwise
    // overwrite.
    if (!answer && !this.isClosed && version === this.catalogueVersion) this.change({ catalogue: before })
  }

  private on = (tag: TaskTag) => ({ sessionIds: [this.source.sessionId], tagIds: [tag.id] })
  private change(more: Partial<TaskTagsState>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }

  private async run(request: TagRequest, quiet = false): Promise<TagAnswer | null> {
    const { deviceId, execute, isReadOnly } = this.source
    if (isReadOnly()) {
      this.change({ error: 'offline' })
      return null
    }
    const mine = ++this.requests
    // Remembered before the await, to be compared once the answer is there.
    const { catalogueVersion, ownVersion } = this
    const generation = taskTagCacheGeneration(deviceId)
    // The weaker test serves the finally block: busy must end even if the cache generation
    // changed, but an older request must not end it for a newer one.
    const isLatest = () => !this.isClosed && mine === this.requests
    const isCurrent = () => isLatest() && generation === taskTagCacheGeneration(deviceId)
    this.change({ error: null, ...(!quiet && { isBusy: true }) })
    try {
      // Inside the try, so a computer that cannot be reached and an answer that cannot be read
      // both end as an error in the state.
      const answer = this.readAnswer(await execute(request))
      if (!isCurrent()) return null
      this.adopt(answer, catalogueVersion === this.catalogueVersion, ownVersion === this.ownVersion)
      return answer
    } catch (error) {
      if (isCurrent()) this.change({ error: taskTagErrorKey(error, request.action) })
      return null
    } finally {
      if (isLatest()) this.change({ isBusy: false })
    }
  }

  private readAnswer(value: unknown): TagAnswer & { colors: string[] } {
    const { tags, supportedColors, sessions, taskCount } = asRecord(value) ?? {}
    // Without this an unreadable answer would pass for a computer with no tags and empty the list.
    if (!Array.isArray(tags)) throw new Error('The computer did not list its tags')
    const entry = (Array.isArray(sessions) ? sessions : []).find(
      (session) => asRecord(session)?.sessionId === this.source.sessionId,
    )
    return {
      tags: normalizeTaskTags(tags, MAX_TAGS),
      own: entry ? normalizeTaskTags(asRecord(entry)?.tags) : null,
      taskCount: typeof taskCount === 'number' ? taskCount : null,
      colors: Array.isArray(supportedColors) ? supportedColors.filter((color) => readText(color)) : [...FIRST_COLORS],
    }
  }

  private adopt({ tags, own, colors }: TagAnswer & { colors: string[] }, hasCatalogue: boolean, hasOwn: boolean): void {
    const { state, source } = this
    const shown = state.get()
    // If a newer catalogue was told meanwhile, neither the state nor the cache takes the one in
    // the answer.
    if (hasCatalogue) {
      this.latest = tags
      writeTaskTagCatalog(source.ownerId, source.deviceId, tags, colors)
      // An equal catalogue keeps its old array, so its identity changes only with its content.
      this.change({ isLoaded: true, catalogue: sameTaskTags(shown.catalogue, tags) ? shown.catalogue : tags })
    }
    this.change({ supportedColors: colors })
    if (!own || !hasOwn) return
    // If the answer's catalogue was dropped, its tags for the task are as old and are matched to
    // the newer one first.
    const next = hasCatalogue ? own : reconcileTaskTags(own, this.latest)
    if (!sameTaskTags(shown.own, next)) this.change({ own: next })
  }
}
