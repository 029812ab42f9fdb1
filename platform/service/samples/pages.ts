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

export const samplePages = {
  "result.html": page("Sample result", postHeight),
  "desktop.html": page("Sample desktop", ""),
  "chat-app.html": page("Your chat with Tovane", ""),
};
