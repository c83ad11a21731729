const deliveries = new Map<string, Map<string, Promise<boolean>>>()

function drop(sessionKey: string, formKey: string, delivery: Promise<boolean>): void {
  const forms = deliveries.get(sessionKey)
  if (forms?.get(formKey) !== delivery) return
  forms.delete(formKey)
  if (forms.size === 0) deliveries.delete(sessionKey)
}

/** What a form's change comes to: true when the computer has it. A failed one stays until a later one has arrived. */
export function trackWispCardFormDelivery(sessionKey: string, formKey: string, delivery: PromiseLike<boolean>): void {
  const forms = deliveries.get(sessionKey) ?? new Map<string, Promise<boolean>>()
  deliveries.set(sessionKey, forms)
  const outcome = Promise.resolve(delivery).then(
    (arrived) => {
      if (arrived) drop(sessionKey, formKey, outcome)
      return arrived
    },
    () => false,
  )
  forms.set(formKey, outcome)
}

/** The card is gone: once its last delivery has ended, nobody waits for it any more. */
export function releaseWispCardFormDelivery(sessionKey: string, formKey: string): void {
  const delivery = deliveries.get(sessionKey)?.get(formKey)
  void delivery?.then(() => drop(sessionKey, formKey, delivery))
}

/** The deliveries of filled-in card forms that a message of this session must wait for; true when all arrived. */
export function pendingWispCardFormDelivery(sessionKey: string): Promise<boolean> | null {
  const forms = deliveries.get(sessionKey)
  if (!forms) return null
  return Promise.all(forms.values()).then((arrived) =>
    arrived.includes(false) ? false : (pendingWispCardFormDelivery(sessionKey) ?? true),
  )
}
