import { Component, type ReactNode } from "react";
import { toError } from "#shared/to-error.ts";
import { requestBootOverlayDismiss } from "./boot/boot-overlay.ts";
import { RouterErrorScreen } from "./errors/router-error-screen.tsx";

interface State {
  error: Error | null;
}

/** The page's one route: which screen an address shows follows from the stores, never from it. */
export class PageRoute extends Component<{ children: ReactNode }, State> {
  override state: State = { error: null };

  static getDerivedStateFromError(thrown: unknown): State {
    return { error: toError(thrown) };
  }

  override componentDidCatch() {
    requestBootOverlayDismiss();
  }

  override render(): ReactNode {
    const { error } = this.state;
    return error ? <RouterErrorScreen error={error} /> : this.props.children;
  }
}
