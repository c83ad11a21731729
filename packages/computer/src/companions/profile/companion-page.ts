/*
 * Builds the main page of a companion as a list of panels, each with a form, its present values
 * and what happens on saving. Name and description belong to the mate and go through `changeMate`;
 * the other settings belong to the profile and go through `change`. Deleting ends in
 * `desk.remove`. While the question about the strawberries is unanswered, `withIdea` adds it to
 * the finished page.
 */
import { Refusal } from '../../refusal.ts'
import { hasCompanionNamed } from '../create/add-companion.ts'
import type { PagePanel, ProfilePage } from './page.ts'
import { type PageDesk, toggle, words } from './page-desk.ts'

/** The first page of a companion, with what phones know by name. */
export function companionPage(desk: PageDesk): ProfilePage {
  const { mate, profile, change, changeMate, desktop } = desk
  const { soul, tone, writesFirst, modelChain, followsDefault, learns, remembers, memories, skills } = profile
  const panels: PagePanel[] = [
    {
      id: 'settings',
      form: {
        label: words('Save', '保存'),
        fields: [
          { id: 'name', label: words('Name', '名字'), kind: 'text', required: true },
          { id: 'description', label: words('What it does', '它做什么'), kind: 'text' },
          { id: 'soul', label: words('What it is like', '性格'), kind: 'multiline' },
          {
            ...{ id: 'tone', label: words('How it writes', '语气'), kind: 'select' },
            options: [
              { value: 'warm', label: words('Warmly', '亲切') },
              { value: 'brief', label: words('Briefly', '简短') },
              { value: 'playful', label: words('Playfully', '俏皮') },
            ],
          },
          toggle('writesFirst', words('Writes first when something matters', '有要事时主动联系')),
        ],
        values: { name: mate.name, description: mate.about, soul, tone, writesFirst },
        // `others` is whatever was sent besides name and description, here `soul`, `tone` and
        // `writesFirst`; it goes to the profile under the same names.
        run({ name, description, ...others }) {
          const wanted = typeof name === 'string' ? name.trim() : mate.name
          // Case is ignored, so going from `Moss` to `MOSS` is no new name and skips the search
          // for somebody who has it.
          if (wanted.toLowerCase() !== mate.name.toLowerCase() && hasCompanionNamed(desktop, wanted))
            throw new Refusal('ALREADY_EXISTS', 'Somebody has this name')
          // Comes after the check, so a refused name leaves mate and profile untouched. An empty
          // description is stored, while a missing one keeps the old text.
          changeMate({ name: wanted, ...(typeof description === 'string' && { about: description }) })
          change(others)
          return undefined
        },
      },
    },
    {
      id: 'models',
      more: { acceptsModelSelection: true, followsDefault },
      form: {
        label: words('Save', '保存'),
        fields: [
          { id: 'modelChain', label: words('Models', '模型'), kind: 'text' },
          toggle('followsDefault', words('Like this computer', '跟随电脑')),
        ],
        values: { modelChain, followsDefault },
        // The fields have the names that the profile uses, so the input can be passed on as it is.
        run: (input) => void change(input),
      },
    },
    {
      id: 'skills',
      more: { count: skills.length },
      form: {
        label: words('Save', '保存'),
        fields: [toggle('learns', words('Learns new skills by itself', '自行学习新技能'))],
        values: { learns },
        run: (input) => void change(input),
      },
    },
    {
      id: 'memory',
      more: { count: memories.length },
      form: {
        label: words('Save', '保存'),
        fields: [toggle('enabled', words('Uses what it remembers', '使用记忆'))],
        values: { enabled: remembers },
        // The form says `enabled` where the profile says `remembers`, so this input has to be
        // translated; anything but `true` switches it off.
        run: ({ enabled }) => void change({ remembers: enabled === true }),
      },
    },
    {
      id: 'delete',
      title: words(`Delete ${mate.name}`, `删除${mate.name}`),
      text: `${mate.name} goes, with everything it remembers. Type its name if you are sure.`,
      form: {
        label: words(`Delete ${mate.name}`, `删除${mate.name}`),
        tone: 'destructive',
        fields: [{ id: 'confirmName', label: words('Its name', '它的名字'), kind: 'text', required: true }],
        values: { confirmName: '' },
        // Spaces around the typed name don't matter, but case does: for `Moss`, ` Moss ` is
        // accepted and `moss` is refused.
        run({ confirmName }) {
          if (String(confirmName).trim() !== mate.name) throw new Refusal('INVALID_PARAMS', 'This is not its name')
          desk.remove()
          return undefined
        },
      },
    },
  ]
  const page = { display: { title: mate.name }, revision: String(profile.revision), panels }
  // Null means that no answer has been stored yet. `morning`, `evening` and `never` all end that,
  // and the panel stays away from then on.
  return profile.strawberries === null ? withIdea(page, change) : page
}

/** It asks once. */
function withIdea(page: ProfilePage, change: PageDesk['change']): ProfilePage {
  // `dismiss` refers to the form of that id in `others`, which is added below; the two must stay
  // the same for the refusal to find its way.
  const idea: PagePanel = {
    id: 'follow-up',
    title: words('An idea for June', '六月的主意'),
    text: 'The strawberries ripen while you are away on weekdays. Shall I write when the first ones are red?',
    more: { invitationAvailable: true, operationActions: { dismiss: 'no-strawberries' } },
    form: {
      label: words('Yes, please', '好的'),
      fields: [
        {
          ...{ id: 'when', label: words('When to write', '何时提醒'), kind: 'select', required: true },
          options: [
            { value: 'morning', label: words('In the morning', '早上') },
            { value: 'evening', label: words('In the evening', '晚上') },
          ],
        },
      ],
      values: { when: '' },
      // Storing the choice is what keeps the question from coming again. Unlike the other forms on
      // this page, this one returns words to show.
      run({ when }) {
        change({ strawberries: String(when) })
        return words('Then I will write in June.', '那我六月写信给你。')
      },
    },
  }
  // A refusal is stored as an answer of its own, since leaving the value null would bring the
  // panel back.
  const no = { label: words('No, thank you', '不用了'), run: () => void change({ strawberries: 'never' }) }
  // The idea comes after all other panels, and the given page is copied, not changed.
  return { ...page, panels: [...page.panels, idea], others: [{ id: 'no-strawberries', form: no }] }
}
