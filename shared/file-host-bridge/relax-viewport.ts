/** Lets the user zoom with two fingers into a document that forbids it. */
export function relaxViewport() {
  for (const meta of document.querySelectorAll<HTMLMetaElement>('meta[name="viewport" i]')) {
    let content = meta.content
      .replace(/user-scalable\s*=\s*(no|0)\b/gi, "user-scalable=yes")
      .replace(/maximum-scale\s*=\s*[\d.]+/gi, "maximum-scale=10");
    for (const setting of ["user-scalable=yes", "maximum-scale=10"]) {
      const name = setting.slice(0, setting.indexOf("="));
      if (!content.toLowerCase().includes(name)) content += (content && ",") + setting;
    }
    if (content !== meta.content) meta.content = content;
  }
}
