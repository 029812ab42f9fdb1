/** What a page offers on the console. Whoever adds a member declares it. */
// biome-ignore lint/suspicious/noEmptyInterface: others add to it
interface DebugGlobal {}

interface Window {
  __TOVANE_DEBUG__?: DebugGlobal;
}
