/** Whether the app can show the website of somebody else within itself. */
export const framesWebsites: boolean = true
