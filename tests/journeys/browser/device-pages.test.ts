/*
 * Checks what a space can do with pages on a user's device. Calls go through the service with the
 * token of a separate sign-in, while the app itself opens an incognito tab that those calls must
 * not find. The last part uploads tab rows and watches the app's local database until they are
 * gone. The device has to be online before the first call.
 */
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { browserProfileIds } from "#shared/sync/browser-profile-id.ts";
import type { EngineTabStatus } from "#shared/types/browser-engine.ts";
import type { BrowserProcedure } from "#shared/types/browser-procedures.ts";
import { journey } from "../journey.ts";

journey(
  "a space has its pages on a device driven and listed, but learns nothing of incognito ones",
  async ({ desktop, expect }) => {
    const { serviceUrl } = desktop;
    const email = await desktop.storeAccount();
    const page = await desktop.start();
    // Gives the id only while the computer is online and null otherwise, so polling for a value
    // also waits for the connection.
    const device = () =>
      page.evaluate(() => {
        const { currentDeviceComputer, deviceComputerId } =
          window.__TOVANE_RUNTIME__?.computer ?? {};
        return currentDeviceComputer?.connection_state === "online" ? deviceComputerId : null;
      });
    await expect.poll(device).not.toBe(null);
    const computerId = String(await device());
    const { spaceId, token, upload, userId } = await signIn(serviceUrl, email.replace(/@.*/, ""));
    const deviceId = await page.evaluate(() => window.tovane?.device?.getId());

    // Both tabs get their profile ids from the same user, device and space. What tells them apart
    // is the tab id and the operation id, so the checks below turn on the tab and not on a
    // different profile.
    const newTab = () => ({
      browserTabId: crypto.randomUUID(),
      ...browserProfileIds(userId, String(deviceId), spaceId),
      operationId: crypto.randomUUID(),
      navigationGeneration: 0,
    });
    const [tab, secret] = [newTab(), newTab()];
    // A failed call does not throw but returns the error as its value, which is how the check for
    // "tab_not_found" can read its code.
    const call = async (method: BrowserProcedure, params: object, input?: object) => {
      const route = `POST /spaces/${spaceId}/computers/${computerId}/rpc`;
      const request = { method, params: { ...params, input } };
      const { status, body } = await ask(serviceUrl, route, request, token);
      return status === 200 ? body.result : body.error;
    };
    const url = serviceUrl.replace("127.0.0.1", "one.localhost");

    await call("browser.product.tab.prepare", tab, { partition: "persist:journey" });
    await call("browser.engine.lifecycle.create", tab, { url: `${url}/form` });
    const script = "document.querySelector('.lead').textContent";
    const read = () => call("browser.engine.page.runScript", tab, { script });
    // Until the page has loaded, the script may give an error or another value. Neither matches,
    // so the poll tries again.
    await expect.poll(read).toMatchObject({ value: "Visit 1" });

    // This tab is opened from inside the app and not by a call of the space. It must really be
    // open, or the checks after it would pass for want of a tab.
    const isOpen = await page.evaluate(
      async ([identity, input]) => {
        const { engineInvoke, productInvoke } = Object(window.tovane?.browser);
        await productInvoke("browser.product.tab.prepare", identity);
        return (await engineInvoke("browser.engine.lifecycle.create", { ...identity, input })).ok;
      },
      [{ ...secret, spaceId, partition: "incognito-a" }, { url: `${url}/dark` }] as const,
    );
    expect(isOpen).toBe(true);
    const { value } = await call("browser.engine.lifecycle.list", {});
    // The whole list is compared, so the incognito tab would show up as a second id. Asking with
    // its full identity must give the same answer as for a tab that does not exist.
    expect(value.map((open: EngineTabStatus) => open.browserTabId)).toEqual([tab.browserTabId]);
    expect(await call("browser.engine.lifecycle.status", secret)).toMatchObject({
      code: "tab_not_found",
    });

    const place = {
      computer_id: computerId,
      space_id: spaceId,
      session_id: tab.sessionId,
      window_id: "w",
    };
    // One row belongs to the open tab, the other to a random id for which no tab was opened here.
    const rows = [tab.browserTabId, crypto.randomUUID()].map((id) => {
      return { op: "PUT", table: "browser_tabs", id, data: place } as const;
    });
    await upload(rows);
    const listed = () =>
      page.evaluate(async () => {
        const { db } = Object(window.__TOVANE_RUNTIME__);
        return (await db.getAll("SELECT id FROM browser_tabs")).map(({ id }: { id: string }) => id);
      });
    // Both rows must have arrived before the tab is destroyed. Otherwise the empty list awaited at
    // the end could be one that was not filled yet.
    await expect.poll(listed).toHaveLength(2);
    await call("browser.engine.lifecycle.destroy", tab);
    await expect.poll(listed).toEqual([]);
  },
);
