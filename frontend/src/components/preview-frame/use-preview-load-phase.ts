import { useEffect, useState } from "react";

export type PreviewLoadPhase = "loading" | "ready" | "error";

const PREVIEW_SPINNER_DELAY_MS = 2_000;
const PREVIEW_ERROR_TIMEOUT_MS = 20_000;

/** Where the load of a document stands. Another address, or a retry, begins anew. */
export function usePreviewLoadPhase(src: string) {
  const [reloadNonce, setReloadNonce] = useState(0);
  const key = `${src}#${reloadNonce}`;
  const [ended, setEnded] = useState({ key: "", phase: "loading" as PreviewLoadPhase });
  const [slowKey, setSlowKey] = useState("");
  const phase = ended.key === key ? ended.phase : "loading";

  // The first of both decides: a document that has been shown does not fail any more.
  const end = (outcome: PreviewLoadPhase) =>
    setEnded((current) => (current.key === key ? current : { key, phase: outcome }));

  useEffect(() => {
    if (phase !== "loading") return;
    const slow = setTimeout(() => setSlowKey(key), PREVIEW_SPINNER_DELAY_MS);
    const failed = setTimeout(() => setEnded({ key, phase: "error" }), PREVIEW_ERROR_TIMEOUT_MS);
    return () => {
      clearTimeout(slow);
      clearTimeout(failed);
    };
  }, [key, phase]);

  return {
    phase,
    showSpinner: phase === "loading" && slowKey === key,
    reloadNonce,
    reportReady: () => end("ready"),
    reportError: () => end("error"),
    retry: () => setReloadNonce((nonce) => nonce + 1),
  };
}
