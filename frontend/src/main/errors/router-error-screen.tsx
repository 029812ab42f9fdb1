import { Component, type ReactNode, useLayoutEffect, useRef } from "react";
import { requestBootOverlayDismiss } from "../boot/boot-overlay.ts";
import { paintErrorScreen } from "./paint-error-screen.ts";
import { toError } from "./reaction-errors.ts";

interface State {
  error: Error | null;
}

/** The page's one route: which screen an address shows follows from the stores, never from it. */
export class PageRoute extends Component<{ children: ReactNode }, State> {
  override state: State = { error: null };

  static getDerivedStateFromError(thrown: unknown): State {
    return { error: toError(thrown) };
  }

  override componentDidCatch(): void {
    requestBootOverlayDismiss();
  }

  override render(): ReactNode {
    const { error } = this.state;
    return error ? <RouterErrorScreen error={error} /> : this.props.children;
  }
}

/** Stands in place of every screen when one has failed; only a new page helps. */
export function RouterErrorScreen({ error }: { error: Error }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    paintErrorScreen(host.current, error, null, () => location.reload());
  }, [error]);
  return <div className="error-screen-host" ref={host} />;
}
