function page(title: string, body: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-content: center; color: white;
    font-family: sans-serif; background: linear-gradient(#35588f, #7fa3c4) }
</style>
<h1>${title}</h1>
${body}
</html>
`;
}

/** The page reads its own address, so nothing of a request is ever written into it. */
const postHeight = `<script>
  let height = new URLSearchParams(location.search).get("height") ?? "300";
  try { height = JSON.parse(height); } catch {}
  parent.postMessage({ __tovane_height: height }, "*");
</script>`;

/** What can be tried on a screen: something that moves, and something to press, type, copy and paste. */
const desktop = `<style>
  main { display: grid; gap: 12px; justify-items: center; font-size: 18px }
  time { font-variant-numeric: tabular-nums }
  input, button { font: inherit; padding: 8px 14px }
  button { min-width: 110px }
  .corner { position: fixed }
</style>
<main>
  <time></time>
  <input aria-label="Text" placeholder="Type here">
  <button>0 clicks</button>
  <div>Last paste: <output>none</output></div>
</main>
<button class="corner" style="top: 0; left: 0">0 clicks</button>
<button class="corner" style="top: 0; right: 0">0 clicks</button>
<button class="corner" style="bottom: 0; left: 0">0 clicks</button>
<button class="corner" style="bottom: 0; right: 0">0 clicks</button>
<script>
  const time = document.querySelector("time");
  setInterval(() => time.textContent = new Date().toISOString().slice(11, 21), 100);
  for (const button of document.querySelectorAll("button")) {
    let count = 0;
    button.onclick = () => button.textContent = ++count + (count === 1 ? " click" : " clicks");
  }
  addEventListener("paste", ({ clipboardData }) => {
    document.querySelector("output").textContent = clipboardData.getData("text");
  });
</script>`;

export const samplePages = {
  "result.html": page("Sample result", postHeight),
  "desktop.html": page("Sample desktop", desktop),
  "chat-app.html": page("Your chat with Tovane", ""),
};
