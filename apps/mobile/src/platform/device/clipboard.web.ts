export const clipboard = {
  /** False unless the user allowed it before: nobody is asked for the sake of an offer. */
  async hasText(): Promise<boolean> {
    const permission = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })
    return permission.state === 'granted'
  },
  getText: (): Promise<string> => navigator.clipboard.readText(),
  setText: (text: string): Promise<void> => navigator.clipboard.writeText(text),
}
