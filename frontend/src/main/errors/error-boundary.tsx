import { Component, type ErrorInfo, type ReactNode } from "react";
import { toError } from "#shared/to-error.ts";
import { runtime } from "../../runtime.ts";
import { requestBootOverlayDismiss } from "../boot/boot-overlay.ts";
import { ErrorPage } from "./error-page.tsx";
import { paintErrorScreen } from "./paint-error-screen.ts";
import { listenForReactionErrors } from "./reaction-errors.ts";
import { StartupErrorProbe } from "./startup-error-probe.tsx";

interface Props {
  /** Also shows what is thrown in reactions and at the start of a session: for the page's root. */
  catchGlobal?: boolean;
  fallback?: ReactNode;
  children: ReactNode;
}

interface State {
  hasError: boolean;
  error: Error | null;
  errorInfo: Partial<ErrorInfo> | null;
}

declare global {
  interface DebugGlobal {
    error?: { error: Error; errorInfo: Partial<ErrorInfo> | null; timestamp: number };
  }
}

const noError: State = { hasError: false, error: null, errorInfo: null };

/** Shows the error screen in place of views that have failed. */
export class ErrorBoundary extends Component<Props, State> {
  override state = noError;
  private host: HTMLElement | null = null;
  private stopListening: (() => void) | null = null;

  static getDerivedStateFromError(thrown: unknown): State {
    return { hasError: true, error: toError(thrown), errorInfo: null };
  }

  override componentDidMount() {
    if (!this.props.catchGlobal) return;
    this.stopListening = listenForReactionErrors((error) => {
      this.record(error, null);
      this.setState({ hasError: true, error, errorInfo: null });
    });
  }

  override componentWillUnmount() {
    this.stopListening?.();
  }

  override componentDidCatch(thrown: unknown, errorInfo: ErrorInfo) {
    this.record(toError(thrown), errorInfo);
    this.setState({ errorInfo });
  }

  override componentDidUpdate() {
    this.paint();
  }

  override render(): ReactNode {
    const { catchGlobal, fallback, children } = this.props;
    if (this.state.hasError) {
      if (fallback) return fallback;
      const screen = <div className="error-screen-host" ref={this.attachHost} />;
      return catchGlobal ? (
        <ErrorPage onLoggedOut={() => this.retry()}>{screen}</ErrorPage>
      ) : (
        screen
      );
    }
    return (
      <>
        {catchGlobal && <StartupErrorProbe />}
        {children}
      </>
    );
  }

  private readonly attachHost = (host: HTMLElement | null): void => {
    this.host = host;
    this.paint();
  };

  private paint() {
    const { error, errorInfo } = this.state;
    paintErrorScreen(this.host, error, errorInfo, () => this.retry());
  }

  /** A session that could not start needs a new page; other views can simply be drawn again. */
  private retry() {
    if (runtime.session.startupError) location.reload();
    else this.setState(noError);
  }

  private record(error: Error, errorInfo: ErrorInfo | null) {
    runtime.logger.error("ErrorBoundary", error.message, error.stack);
    runtime.analytics.captureException(error, { componentStack: errorInfo?.componentStack });
    requestBootOverlayDismiss();
    window.__TOVANE_DEBUG__ ??= {};
    window.__TOVANE_DEBUG__.error = { error, errorInfo, timestamp: Date.now() };
  }
}
