/** The sign-in panel as it is designed; the surface scales its width into the window. */
export const LOGIN_GROUP = { width: 680 }
export const LOGIN_SPINNER = { size: 22 }
