/*
 * Has a scripted reply run an automation, then follows the run to the thread it took place in.
 */
import { journey } from "./journey.ts";
import {
  openActivity,
  openMainThread,
  patiently,
  send,
  transcript,
  waitForSavedReply,
} from "./thread-pane.ts";

journey("a click on the agent's run of an automation opens its thread", async ({ page }) => {
  await openMainThread(page);
  await send(page, "[mock:automation]");
  await transcript(page).getByText("I look at your notes").waitFor(patiently);
  await waitForSavedReply(page);
  // The line about the run is part of the reply's activity, which has to be opened before it can
  // be clicked.
  await openActivity(page);
  await transcript(page).getByText("Ran Morning check").click();
  await transcript(page).getByText("Is there anything new in these notes?").waitFor(patiently);
});
