// Run in the page of an app; each answers its last expression.

/** The colours that may lie behind what the page draws, the uppermost first. */
export const pageColorScript = `(() => {
  const { body, documentElement: root } = document;
  const [inner, outer] = [body, root].map((element) => getComputedStyle(element));
  // Without a colour of its own a page counts on that of the browser, which goes with the colour of its text.
  const schemes = outer.colorScheme;
  const prefersDark = matchMedia("(prefers-color-scheme: dark)").matches;
  const isDark = schemes.includes("dark") && (prefersDark || !schemes.includes("light"));
  return [inner.backgroundColor, outer.backgroundColor, isDark ? "#121212" : "#ffffff"];
})()`;

/** Whether a development server has sent a page into which nothing was drawn. */
export const EMPTY_ROOT_CHECK_SCRIPT = `(() => {
  const root = document.getElementById("root");
  const isDevelopment = document.querySelector('script[type="module"][src*="/src/"]') !== null;
  return isDevelopment && !!root && !root.childElementCount && !root.textContent.trim();
})()`;

export const APP_SERVICE_WORKER_UPDATE_SCRIPT = `void (async () => {
  const registration = await navigator.serviceWorker?.getRegistration();
  await registration?.update();
})().catch(() => {})`;
