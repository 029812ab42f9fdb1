/*
 * Tries the name, the address and the share panel of an app through AppNaming, as the panel does
 * with dispatchShare and as other code does with its methods. The app comes from openTestApp with
 * a published row and a catalog entry whose slug a test can change. What is expected is read from
 * shareOverlay, from the edited texts and from the calls to the clipboard.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { SERVICE_APP_DOMAIN } from "../../../../build-settings/public-addresses.ts";
import { OpenApp } from "../open-app.ts";
import { openTestApp, uiRow } from "../testing.ts";

function openSharedApp() {
  // Observable, because shareOverlay is computed and has to notice when setSlug changes the slug.
  const entry = observable({ slug: "ideas", isOwned: true });
  const opened = openTestApp({
    item: { app_id: "ideas", deployed_commit_hash: "abc", app_published_at: 1 },
    rows: [{ ...uiRow, mode: "production", fly_app_name: "ideas" }],
    fakes: {
      apps: { catalog: { viewByCatalogId: () => entry, resolvedLaunchFor: () => null } as never },
    },
  });
  const copy = vi.spyOn(opened.app.runtime, "copyToClipboard");
  const setSlug = (slug: string) => runInAction(() => Object.assign(entry, { slug }));
  return { ...opened, copy, setSlug, naming: opened.app.naming };
}

function typeSlug(naming: ReturnType<typeof openSharedApp>["naming"], text: string) {
  // Each letter is added to the input as it stands after the last one was converted, as in a real
  // field. Passing the whole text at once would not show whether a half-typed address survives.
  const type = (value: string) => naming.dispatchShare({ type: "set-slug", value });
  type("");
  for (const letter of text) type(naming.slug.input + letter);
}

test("an address is typed letter by letter, and stands until the row has another", async () => {
  const { copy, naming, post, setSlug } = openSharedApp();
  // The letters become "docs", which is reserved. It can't be saved, so the action stays at copy.
  typeSlug(naming, "Docs");
  expect([naming.slug.canSave, naming.shareOverlay?.urlAction]).toEqual([false, "copy"]);
  expect(naming.shareOverlay?.slugError).toBe('No app can have the address "docs".');
  // The input becomes "my-shop-". The hyphen at the end stays while typing, since more may follow,
  // and goes when the address is saved as "my-shop".
  typeSlug(naming, "My Shop!");
  expect(naming.shareOverlay?.urlAction).toBe("save");

  post.mockImplementation(async () => Response.json({ error: "Taken" }, { status: 409 }));
  await naming.slug.save();
  expect(naming.shareOverlay).toMatchObject({ slugError: "Taken", urlValue: "my-shop-" });

  // Takes the place of the refusal above, so the same typed text now goes through.
  post.mockResolvedValue({});
  await naming.slug.save();
  expect(naming.shareOverlay).toMatchObject({
    slugError: null,
    urlValue: "my-shop",
    accessDescription: expect.stringMatching(/It opens on this computer only\.$/),
  });
  // The entry first catches up with the saved address, then gets another. From then on the saved
  // one must no longer cover it, and the link has "ideas" again.
  setSlug("my-shop");
  setSlug("ideas");
  naming.dispatchShare({ type: "copy-link" });
  expect(copy.mock.calls).toEqual([
    [expect.stringContaining(`//local--ideas.${SERVICE_APP_DOMAIN}`), "Link copied"],
  ]);
});

test("an own domain is shared once it is live", () => {
  const { app, copy, naming } = openSharedApp();
  const setDomain = (status: string) =>
    runInAction(() => {
      app.domain.row = { hostname: "shop.localhost", status };
    });
  setDomain("pending_dns");
  expect(naming.shareOverlay?.urlValue).toBe("ideas");
  setDomain("active");
  expect(naming.shareOverlay).toMatchObject({
    urlPrefix: "http://",
    urlValue: "shop.localhost",
    urlSuffix: ":4000",
    urlEditable: false,
  });
  naming.copyLink();
  expect(copy).toHaveBeenCalledWith("http://shop.localhost:4000", "Link copied");
});

test("the panel begins with the address that there is, and leaves what was typed for another one", () => {
  const { naming } = openSharedApp();
  naming.slug.type("shop");
  // The second round starts with "store" left over from the first, so a text typed in the panel is
  // covered as well as one typed outside it.
  for (const value of ["store", "market"]) {
    naming.requestShare();
    expect(naming.shareOverlay).toMatchObject({ urlAction: "copy", urlValue: "ideas" });
    // Nothing has been typed since the panel opened, so this must not save the leftover text that
    // the panel doesn't show.
    naming.dispatchShare({ type: "save-slug" });
    expect(naming.slug.input).not.toBe("ideas");
    naming.dispatchShare({ type: "set-slug", value });
    expect(naming.shareOverlay).toMatchObject({ urlAction: "save", urlValue: value });
    naming.closeShare();
    expect(naming.slug.input).toBe(value);
  }
});

test("what was typed is still there when the app is opened again, until it is saved", async () => {
  const { app, naming } = openSharedApp();
  // A new OpenApp has a new AppNaming and AppDomain, so the texts must be kept outside of these.
  // Runtime, tab, space and app are the same.
  const openAgain = () => new OpenApp(app.runtime, app.tab, app.spaceId, app.appId);
  naming.slug.type("shop");
  app.domain.setHostnameDraft("shop.example");
  expect(openAgain().naming.slug.input).toBe("shop");
  expect(openAgain().domain.hostnameDraft).toBe("shop.example");
  // The catalog entry still says "ideas" after the save, so seeing it again shows that the typed
  // text was dropped.
  await naming.slug.save();
  expect(openAgain().naming.slug.input).toBe("ideas");
});

// Once finished, the texts are "Ideas", an empty one and "Sales-Q3".
test.each([
  [" Ideas ", false],
  ["  ", false],
  ["Sales/Q3", true],
])("the name %j can be saved: %s", (text, canSave) => {
  const { naming } = openSharedApp();
  naming.name.type(text);
  expect(naming.name.canSave).toBe(canSave);
});
