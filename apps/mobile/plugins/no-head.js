/* Stands for expo-router's way to write into a page's head: the app has one page, whose head never changes. */
export const Head = { Provider: ({ children }) => children }
