import { useLayoutEffect, useRef } from "react";
import { ErrorPage } from "./error-page.tsx";
import { paintErrorScreen } from "./paint-error-screen.ts";

/** Stands in place of every screen when one has failed; only a new page helps. */
export function RouterErrorScreen({ error }: { error: Error }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    paintErrorScreen(host.current, error, null, () => location.reload());
  }, [error]);
  return (
    <ErrorPage onLoggedOut={() => location.reload()}>
      <div className="error-screen-host" ref={host} />
    </ErrorPage>
  );
}
