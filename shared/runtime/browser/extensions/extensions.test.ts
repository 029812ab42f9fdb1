/*
 * Checks that what is settled for an extension on one device holds on another. Both devices get
 * the same installed extension set by hand; then the first changes its settings, the test waits
 * until the second shows them, and a further change goes the opposite way.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { BrowserExtensionsLayer } from "./browser-extensions-layer.ts";

test("an extension gets into the sites that the user lets it into, on all devices", async () => {
  const { openDevice } = await startConversation();
  const open = async () => {
    const browser = new BrowserExtensionsLayer((await openDevice()).runtime);
    // Keeps the list observed for the whole test, since MobX holds computed values only while
    // something observes them.
    const stop = autorun(() => browser.extensionActions);
    onTestFinished(() => {
      stop();
      browser.close();
    });
    return browser;
  };
  const [here, there] = [await open(), await open()];
  // Has to be a UUID, as ExtensionPreferencesStore drops changes for other ids.
  const id = crypto.randomUUID();
  const installed = { browserExtensionId: id, extensionId: "a", title: "Notes", hasPopup: true };
  for (const browser of [here, there]) browser.setExtensionActions([installed]);
  const [site, other] = ["https://a.test/page", "https://b.test/"];
  // Asks the second device, though the first one makes the changes.
  const mayEnter = () => [site, other].map((url) => there.isExtensionAllowedOnUrl(id, url));
  expect(mayEnter()).toEqual([false, false]);

  // All start together while the extension has no row yet, so they must take turns and end up in
  // one. The call for about:blank must not take away the site just granted, and the one for “no
  // id” must have no effect.
  await Promise.all([
    here.setExtensionPinned(id, true),
    here.setExtensionSiteAccessMode(id, "this-site", site),
    here.setExtensionSiteAccessMode(id, "this-site", "about:blank"),
    here.extensionPreferences.setShortcutOverride(id, "open", " Ctrl+E "),
    here.extensionPreferences.setShortcutOverride("no id", "open", "Ctrl+E"),
  ]);
  await until(() => there.pinnedExtensionActionsForUrl(site).length === 1);
  await until(() => there.isExtensionAllowedOnUrl(id, site));
  expect(mayEnter()).toEqual([true, false]);
  // The shortcut was given with spaces around it and arrives trimmed.
  await until(() => there.extensionPreferences.shortcutOverridesFor(id).open === "Ctrl+E");

  await there.setExtensionSiteAccessMode(id, "on-click");
  await until(() => !here.isExtensionAllowedOnUrl(id, site));
  // Going back to on-click empties the sites, while the pin stays.
  expect(here.extensionActions).toMatchObject([{ allowedSites: [], pinned: true }]);
});
