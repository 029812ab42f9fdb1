import { expect, test } from "vitest";
import { testRuntime } from "../../testing.ts";
import { type SettingsEntry, SettingsNavigation } from "./settings-navigation.ts";

const single = (id: string, label: string, ...keywords: string[]) => ({ id, label, keywords });

const entries: SettingsEntry[] = [
  single("profile", "My profile", "account"),
  single("computers", "Computers", "terminal", "pty"),
  {
    ...single("browser", "Browser", "history"),
    children: [
      { id: "default-browser", label: "Default browser" },
      { id: "browser-history", label: "Past pages" },
    ],
  },
  {
    ...single("ai-safety", "AI safety", "file path"),
    children: [{ id: "ai-limits", label: "Limits" }],
  },
];

/** What the navigation shows: the rows that match, with the active one in brackets. */
function rowsOf(navigation: SettingsNavigation) {
  return entries
    .filter((entry) => navigation.matches(entry))
    .flatMap(({ id, children = [] }) => [
      id,
      ...(navigation.isExpanded(id) ? children.map((child) => child.id) : []),
    ])
    .map((id) => (navigation.isActive(id) ? `[${id}]` : id))
    .join(" ");
}

test("the search finds sections by name, keyword and what stands there, and groups as a whole", () => {
  const navigation = new SettingsNavigation(entries);
  const found = (search: string) => {
    navigation.setSearch(search);
    return rowsOf(navigation);
  };
  expect(found("")).toBe("[profile] computers browser ai-safety");
  expect(found(" PTY ")).toBe("computers");
  expect(found("History")).toBe("browser default-browser browser-history");
  expect(found("past pages")).toBe("");
  expect(found("file path")).toBe("ai-safety ai-limits");
  navigation.setSearch("", new Map([["ai-limits", "Crédits a day"]]));
  expect(found("day credits")).toBe("ai-safety ai-limits");
});

test("the group that is read is open, and closes behind the reader", () => {
  const navigation = new SettingsNavigation(entries);
  const after = (step: () => void) => {
    step();
    return rowsOf(navigation);
  };
  expect(after(() => navigation.follow("default-browser"))).toBe(
    "profile computers browser [default-browser] browser-history ai-safety",
  );
  expect(after(() => navigation.toggleGroup("browser"))).toBe(
    "profile computers [browser] ai-safety",
  );
  // The user has closed it, so that the next of its sections leaves it so.
  expect(after(() => navigation.follow("browser-history"))).toBe(
    "profile computers [browser] ai-safety",
  );
  expect(after(() => navigation.follow("ai-limits"))).toBe(
    "profile computers browser ai-safety [ai-limits]",
  );
  expect(after(() => navigation.follow("computers"))).toBe("profile [computers] browser ai-safety");
});

test("a row leads to its section, and a group's to the first one", () => {
  const navigation = new SettingsNavigation(entries);
  navigation.setSearch("history");
  navigation.choose("browser");
  expect(rowsOf(navigation)).toBe(
    "profile computers browser [default-browser] browser-history ai-safety",
  );
  // A link names what it is about.
  navigation.reset();
  navigation.show("browser-history");
  expect(rowsOf(navigation)).toBe("profile computers [browser] ai-safety");
  navigation.show("ai-safety");
  expect(rowsOf(navigation)).toBe("profile computers browser ai-safety [ai-limits]");
});

test("opening once more begins anew, at the section that is asked for", () => {
  const { settings } = testRuntime();
  settings.open("computers");
  settings.navigation = new SettingsNavigation(entries);
  settings.navigation.setSearch("pty");
  settings.open();
  expect([settings.isOpen, settings.openSectionId, settings.navigation.search]).toEqual([
    true,
    null,
    "",
  ]);
  settings.close();
  expect([settings.isOpen, settings.navigation]).toEqual([false, null]);
});
