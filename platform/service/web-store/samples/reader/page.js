// biome-ignore lint/performance/useDomNodeTextContent: scripts are not read
const words = document.body.innerText.match(/\S+/g)?.length ?? 0;
/**
 * At 200 words a minute, 500 words make 2.5 and show as 3; a page with hardly any text still says
 * 1.
 */
const minutes = Math.max(1, Math.round(words / 200));
const line = document.createElement("div");
line.id = "reader-line";
line.style.cssText =
  "padding: 6px 12px; background: #2f6f5e; color: white; font: 13px/1.4 system-ui, sans-serif";
// Added after the words were counted, so the line doesn't count itself.
document.body.prepend(line);

const show = (greeting, total) => {
  const parts = [greeting, `${words} words`, `${minutes} min`, total && `${total} words in all`];
  line.textContent = parts.filter(Boolean).join(" · ");
};

// Shown at once with the page's own numbers, which stay if the worker gives no answer.
show();
chrome.runtime
  .sendMessage({ words })
  .then(({ greeting, total }) => show(greeting, total))
  .catch(() => {});
