/** What stands on the screen before any of the app's own code runs. */
export interface StartPicture {
  /** The picture of the last run is still before the user. */
  isShown(): boolean
  /** The next start begins with this view as it is now, should the account still be the one that is signed in. */
  keep(view: object, accountKey: string): void
  /** The app has drawn what the user should see. What was tapped in the picture meanwhile is tapped there. */
  giveWay(): void
  /** Another account's home is not shown, now or later. */
  keepOnlyFor(accountKey: string): void
}
