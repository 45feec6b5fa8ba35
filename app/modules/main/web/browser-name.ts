// The browser as which the program asks for pages: many sites turn others away.

export const BROWSER_NAME =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36';
