/** The deliveries of filled-in card forms that a message of this session must wait for; true when all arrived. */
export function pendingWispCardFormDelivery(_sessionKey: string): Promise<boolean> | null {
  return null
}
