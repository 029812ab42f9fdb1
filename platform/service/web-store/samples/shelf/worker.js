/*
 * Connects the shelf with the browser's menu, keyboard command and address bar. The listeners are
 * added at the top level, so that they are there again when the browser starts the worker for an
 * event. Nothing is kept between events: each one reads the bookmarks anew.
 */
import { keptPages, putOnShelf } from "./shelf.js";

async function pageInView() {
  const [tab] = await chrome.tabs.query({ active: true, lastFocusedWindow: true });
  return tab;
}

/** What the link says, if Shelf may read the page that it stands in. */
async function textOfLink({ linkUrl, frameId = 0 }, tab) {
  // Runs inside the page, where nothing of this module exists, so the address comes in as an
  // argument.
  const findText = (url) =>
    [...document.links].find(({ href }) => href === url)?.textContent.trim();
  const target = { tabId: tab.id, frameIds: [frameId] };
  // Without access to the page the call fails, the result is undefined, and `putOnShelf` takes the
  // address as the title.
  const [found] = await chrome.scripting
    .executeScript({ target, func: findText, args: [linkUrl] })
    .catch(() => []);
  return found?.result;
}

chrome.runtime.onInstalled.addListener(() => {
  chrome.contextMenus.create({
    id: "put-on-shelf",
    title: "Put on the shelf",
    contexts: ["page", "link"],
  });
});

chrome.contextMenus.onClicked.addListener(async (info, tab) => {
  if (!info.linkUrl) return putOnShelf(tab);
  await putOnShelf({ title: await textOfLink(info, tab), url: info.linkUrl });
});

chrome.commands.onCommand.addListener(async (command) => {
  if (command !== "put-on-shelf") return;
  const tab = await pageInView();
  if (tab) await putOnShelf(tab);
});

chrome.omnibox.setDefaultSuggestion({ description: "Open the first page that fits" });

chrome.omnibox.onInputChanged.addListener(async (text, suggest) => {
  // The browser reads descriptions as XML, so "A & B" has to go out as "A &#38; B".
  const plain = (title) => title.replace(/[<>&]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  const pages = await keptPages(text);
  suggest(pages.map(({ title, url }) => ({ content: url, description: plain(title) })));
});

/** The text is the address of a suggestion, or what was typed. */
chrome.omnibox.onInputEntered.addListener(async (text, disposition) => {
  const [page] = await keptPages(text);
  if (!page) return;
  const tab = await pageInView();
  if (disposition === "currentTab" && tab) await chrome.tabs.update(tab.id, { url: page.url });
  else {
    // Also reached for "currentTab" when no tab is in view; the new tab then opens in front.
    const active = disposition !== "newBackgroundTab";
    await chrome.tabs.create({ url: page.url, active });
  }
});
