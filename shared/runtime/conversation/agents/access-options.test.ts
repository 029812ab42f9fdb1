/*
 * Builds the access lists from small made-up stores and checks the labels, subtitles and icon
 * names that come out.
 */
import { expect, test } from "vitest";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { AccessOptions } from "./access-options.ts";

test("the lists from which an agent's access is picked", () => {
  const laptop = { id: "c", label: "Laptop", type: "device", platform: "darwin" };
  // The second has no identity, so its option falls back to the subtitle of the app, "Reads".
  const installations = [{ id: "i", identity: { displayName: "ada@a.example" } }, { id: "j" }];
  const mail = { title: "Mail", subtitle: "Reads", source: { type: "system", key: "mail" } };
  // One of the two apps is installed, which gives two options, not four. The profile of "gone" is
  // dropped, as no such computer is in the map; the one with null stays.
  const stores = {
    apps: {
      catalog: { rows: [true, false].map((installed) => ({ ...mail, installed, installations })) },
    },
    computerSettings: {
      displayComputers: [laptop],
      computerMap: new Map([["c", laptop]]),
      browserProfiles: ["c", null, "gone"].map((computer_id) => ({ name: "Work", computer_id })),
    },
    modelPreferences: { models: [{ id: "m", name: "Maker: gemini Two: Fast" }] },
  };
  const options = new AccessOptions(testRuntime(stores as unknown as FakeStores));
  expect(options.apps).toMatchObject([
    { id: "i", label: "Mail", subtitle: "ada@a.example", providerKey: "mail" },
    { id: "j", subtitle: "Reads" },
  ]);
  expect(options.computers).toMatchObject([{ subtitle: "macOS", iconName: "apple-logo" }]);
  expect(options.browsers.map(({ subtitle }) => subtitle)).toEqual(["Laptop", null]);
  expect(options.models[1]?.label).toBe("Two: Fast");
});
