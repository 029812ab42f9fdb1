// One page after the other, so that no sum is lost.
let last = Promise.resolve(0);

async function add(words) {
  const { total = 0 } = await chrome.storage.local.get("total");
  await chrome.storage.local.set({ total: total + words });
  return total + words;
}

async function greet(url) {
  // Another host than that of the page, which the page's own scripts could not ask.
  const { port } = new URL(url);
  const answer = await fetch(`http://search.localhost:${port || 80}/greeting`);
  return answer.ok ? answer.text() : "";
}

chrome.runtime.onMessage.addListener(({ words }, sender, answer) => {
  last = last.then(() => add(words));
  Promise.all([last, greet(sender.url).catch(() => "")]).then(([total, greeting]) =>
    answer({ total, greeting }),
  );
  return true;
});
