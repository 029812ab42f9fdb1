import { useLayoutEffect, useRef } from "react";
import { ErrorScreenMenu } from "./error-screen-menu.tsx";
import { paintErrorScreen } from "./paint-error-screen.ts";

/** Stands in place of every screen when one has failed; only a new page helps. */
export function RouterErrorScreen({ error }: { error: Error }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    paintErrorScreen(host.current, error, null, () => location.reload());
  }, [error]);
  return (
    <>
      <ErrorScreenMenu onLoggedOut={() => location.reload()} />
      <div className="error-screen-host" ref={host} />
    </>
  );
}
