/*
 * Fills the popup with the open tabs and the kept pages, and draws a list anew as a whole when the
 * browser reports a change to it.
 */
import { showPages, showShelf } from "./list.js";
import { keptPages, onShelfChanged } from "./shelf.js";

async function showTab({ id, windowId }) {
  await chrome.tabs.update(id, { active: true });
  // An active tab can still be in a window behind others, so its window comes to the front too.
  await chrome.windows.update(windowId, { focused: true });
  window.close();
}

async function listTabs() {
  showPages(document.querySelector("#tabs"), await chrome.tabs.query({}), {
    open: showTab,
    remove: ({ id }) => chrome.tabs.remove(id),
    removeTitle: "Close",
  });
}

async function listShelf() {
  showShelf(document.querySelector("#shelf"), await keptPages());
}

document.querySelector("#panel").addEventListener("click", async () => {
  const [tab] = await chrome.tabs.query({ active: true, currentWindow: true });
  await chrome.sidePanel.open({ tabId: tab.id });
  // Last, since the popup's script ends with its window.
  window.close();
});

chrome.tabs.onCreated.addListener(listTabs);
chrome.tabs.onRemoved.addListener(listTabs);
chrome.tabs.onUpdated.addListener(listTabs);
onShelfChanged(listShelf);
listTabs();
listShelf();
