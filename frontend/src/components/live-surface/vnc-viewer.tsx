import { t } from "@lingui/core/macro";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { toError } from "#shared/to-error.ts";
import { type ScreenViewerProps, ViewerFrame } from "./viewer-frame.tsx";
import { VncConnection } from "./vnc-connection.ts";

/** Shows a screen that speaks the protocol of VNC. */
export function VncViewer({ url, readonly, onConnect, onError }: ScreenViewerProps) {
  const box = useRef<HTMLDivElement>(null);
  const [hasPicture, setHasPicture] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const onConnected = useEffectEvent(() => {
    setHasPicture(true);
    onConnect?.();
  });
  const onFailed = useEffectEvent((reason: string) => {
    setHasPicture(false);
    setError(reason);
    onError?.(reason);
  });

  useEffect(() => {
    if (!box.current) return;
    setHasPicture(false);
    setError(null);
    let connection: VncConnection | null = null;
    try {
      connection = new VncConnection(box.current, { url, readonly, onConnected, onFailed });
    } catch (thrown) {
      const reason = toError(thrown).message;
      onFailed(t`Failed to connect: ${reason}`);
    }
    return () => connection?.close();
  }, [url, readonly]);

  return <ViewerFrame ref={box} hasPicture={hasPicture} error={error} />;
}
