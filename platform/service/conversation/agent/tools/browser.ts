import { z } from "zod";
import { action, type CallContext, type Tool, type ToolAction } from "./tool.ts";

const tab = { browserTabId: z.string() };
const element = {
  ref: z.string().optional().describe("The element, as `snapshot` names it"),
  selector: z.string().optional().describe("In place of a ref"),
};
const text = z.string().optional();

/** The user's own pages, with all that they are signed in to: they are asked once in a turn. */
function onPage(about: string, input: z.ZodRawShape): ToolAction {
  return action({
    about,
    input,
    isOnDevice: true,
    facts: (_, { isTrusted }: CallContext) => ({ computerKind: isTrusted ? null : "device" }),
  });
}

export const browser: Tool = {
  name: "browser",
  about:
    "Web pages in the user's own browser, where they are signed in. To read a public page, `web_fetch` is enough.",
  isOffered: ({ message, parts }) => parts.service.agentBrowsers.isThereFor(message),
  actions: {
    sessions: onPage("the pages that are open", {}),
    tab_open: onPage("opens a page", { url: z.string().min(1) }),
    tab_close: onPage("closes one", tab),
    nav: onPage("goes to an address", { ...tab, url: z.string().min(1) }),
    back: onPage("goes back", tab),
    reload: onPage("loads the page anew", tab),
    snapshot: onPage("what can be read and used on the page, with a ref for each element", tab),
    content: onPage("the text of the page", { ...tab, offset: z.number().optional() }),
    find: onPage("where a text stands on the page", { ...tab, query: z.string().min(1) }),
    extract: onPage("the text of some elements", { ...tab, selector: z.string().min(1) }),
    click: onPage("clicks on an element, or on what has this text", { ...tab, ...element, text }),
    type: onPage("types into a field", {
      ...tab,
      ...element,
      label: z.string().optional().describe("The field's label, in place of a ref"),
      text: z.string(),
      submit: z.boolean().optional().describe("Press Enter then"),
    }),
    fill_form: onPage("fills in several fields", {
      ...tab,
      fields: z.array(
        z.object({
          ...element,
          text: z.string().optional().describe("The field's label, in place of a ref"),
          value: z.union([z.string(), z.boolean()]),
        }),
      ),
      submit: z.boolean().optional(),
    }),
    select: onPage("chooses an option", { ...tab, ...element, text, value: z.string() }),
    key: onPage('presses a key such as "Escape"', { ...tab, key: z.string().min(1) }),
    scroll: onPage("scrolls", {
      ...tab,
      direction: z.enum(["up", "down"]).optional(),
      ref: element.ref,
    }),
    wait: onPage("waits for a text on the page, or some seconds", {
      ...tab,
      text,
      seconds: z.number().min(0).max(30).optional(),
    }),
    dialog: onPage("answers a question that the page asks in a dialog", {
      ...tab,
      accept: z.boolean(),
      text,
    }),
    screenshot: onPage("a picture of the page", tab),
  },
};
