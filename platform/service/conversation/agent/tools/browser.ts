import { z } from "zod";
import { accessOf } from "../agent-access.ts";
import { action, type Tool, type ToolAction } from "./tool.ts";

const tab = { browserTabId: z.string() };
const element = {
  ref: z.string().optional().describe("The element, as `snapshot` names it"),
  selector: z.string().optional().describe("In place of a ref"),
};
const text = z.string().optional();

/** The user's own pages, with all that they are signed in to: who may look there may not yet act. */
function onPage(permission: string) {
  return (about: string, input: z.ZodRawShape): ToolAction =>
    action({ about, input, permission, isOnDevice: true });
}

const look = onPage("open and read pages in your browser, as you are signed in there");
const act = onPage("click, type and close pages in your browser, as you are signed in there");

export const browser: Tool = {
  name: "browser",
  about:
    "Web pages in the user's own browser, where they are signed in. To read a public page, `web_fetch` is enough.",
  isOffered: ({ message, parts: { service } }) =>
    service.agentBrowsers.isThereFor({ ...message, ...accessOf(service, message) }),
  actions: {
    sessions: look("the pages that are open", {}),
    tab_open: look("opens a page", { url: z.string().min(1) }),
    tab_close: act("closes one", tab),
    nav: look("goes to an address", { ...tab, url: z.string().min(1) }),
    back: look("goes back", tab),
    reload: look("loads the page anew", tab),
    snapshot: look("what can be read and used on the page, with a ref for each element", tab),
    content: look("the text of the page", { ...tab, offset: z.number().optional() }),
    find: look("where a text stands on the page", { ...tab, query: z.string().min(1) }),
    extract: look("the text of some elements", { ...tab, selector: z.string().min(1) }),
    click: act("clicks on an element, or on what has this text", { ...tab, ...element, text }),
    type: act("types into a field", {
      ...tab,
      ...element,
      label: z.string().optional().describe("The field's label, in place of a ref"),
      text: z.string(),
      submit: z.boolean().optional().describe("Press Enter then"),
    }),
    fill_form: act("fills in several fields", {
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
    select: act("chooses an option", { ...tab, ...element, text, value: z.string() }),
    key: act('presses a key such as "Escape"', { ...tab, key: z.string().min(1) }),
    scroll: look("scrolls", {
      ...tab,
      direction: z.enum(["up", "down"]).optional(),
      ref: element.ref,
    }),
    wait: look("waits for a text on the page, or some seconds", {
      ...tab,
      text,
      seconds: z.number().min(0).max(30).optional(),
    }),
    dialog: act("answers a question that the page asks in a dialog", {
      ...tab,
      accept: z.boolean(),
      text,
    }),
    network: look("what the page has requested; of three or fewer also headers and bodies", {
      ...tab,
      filter: z.string().optional().describe("A part of the address"),
    }),
    screenshot: look("a picture of the page", tab),
  },
};
