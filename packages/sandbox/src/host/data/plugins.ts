import type { ComposerPlugin } from 'tamber-shared/records'

/** Installed on every computer: messages can be handed to them. */
export const PLUGINS: ComposerPlugin[] = [
  {
    enabled: true,
    manifest: {
      ...{ id: 'calendar', name: 'Calendar', command: 'calendar' },
      tools: [{ name: 'add_entry', description: 'Enters watering days into your calendar' }],
    },
  },
  {
    enabled: true,
    manifest: {
      ...{ id: 'meter', name: 'Water meter', command: 'meter' },
      tools: [{ name: 'read_meter', description: 'Tells how much the garden drinks' }],
    },
  },
]
