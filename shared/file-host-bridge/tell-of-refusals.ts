import type { PostToHost } from "./preview-messages.ts";

/** A closed file host lets its documents read no file, and load nothing of other sites. */
export function tellOfRefusals(post: PostToHost) {
  let told: boolean | undefined;
  const tell = (address = "") => {
    const isBeside = address.startsWith(`${origin}/`);
    // Whoever may read files may also send them away.
    if (told || told === isBeside) return;
    told = isBeside;
    post({ type: "tovane-preview-refused", isBeside });
  };
  // In Firefox an observer hears nothing of what scripts ask for.
  document.addEventListener("securitypolicyviolation", ({ blockedURI }) => tell(blockedURI));
  if (!("ReportingObserver" in window)) return;
  const observer = new ReportingObserver(
    (reports) => {
      for (const { body } of reports) tell((body as { blockedURL?: string } | null)?.blockedURL);
    },
    { types: ["csp-violation"], buffered: true },
  );
  observer.observe();
}
