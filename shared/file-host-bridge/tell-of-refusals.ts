import type { PostToHost } from "./preview-messages.ts";

/** A closed file host lets its documents load nothing of other sites. */
export function tellOfRefusals(post: PostToHost) {
  if (!("ReportingObserver" in window)) return;
  const tell = () => post({ type: "tovane-preview-refused" });
  new ReportingObserver(tell, { types: ["csp-violation"], buffered: true }).observe();
}
