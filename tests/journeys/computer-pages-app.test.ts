import { journey } from "./journey.ts";
import { openSettings } from "./settings-page.ts";
import { signIn } from "./sign-in.ts";

const patiently = { timeout: 60_000 };

/** As the system does when it lacks memory. The app is a child of the computer's own program, as this command is. */
const killThreeTimes = `
  for death in 1 2 3; do
    until app=$(pgrep -P $PPID -f 'shell/main[.]js') && [ "$app" != "$last" ]; do sleep 0.1; done
    kill -KILL $app
    last=$app
  done`;

journey(
  "the app on a cloud computer starts again when it dies, until it has died three times",
  { timeout: 240_000 },
  async ({ page }) => {
    await signIn(page);
    await openSettings(page);
    await page.getByRole("button", { name: "Add computer" }).click();
    await page.getByRole("menuitem", { name: "Create cloud computer" }).click();
    await page.getByRole("button", { name: "Create", exact: true }).click();
    const app = page.getByRole("button", { name: "Tovane app" });
    const says = (state: string) => app.getByText(state).waitFor(patiently);
    const choose = async (entry: string) => {
      await app.click(patiently);
      await page.getByRole("menuitem", { name: entry }).click();
    };

    await choose("Open app");
    await says("Starting…");
    await says("Connected");
    await page.evaluate(async (command) => {
      const { computer, computerSettings } = window.__TOVANE_RUNTIME__ ?? {};
      await computer?.exec(computerSettings?.entries[0]?.id ?? "", command);
    }, killThreeTimes);
    await says("Crash-looping");
    await choose("Retry");
    await says("Connected");
    await choose("Close app");
    await says("Closed");
  },
);
