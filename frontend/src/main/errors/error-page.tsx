import { observer } from "mobx-react-lite";
import { type CSSProperties, type ReactNode, useEffect } from "react";
import { leaveFirstWords } from "#shared/runtime/ground/page/first-words.ts";
import { runtime } from "../../runtime.ts";
import { windowControlsRoom } from "../frame/window-controls-room.ts";
import { GateMenu } from "../gates/gate-menu.tsx";
import { tabRing } from "../tab-ring.ts";

interface ErrorPageProps {
  onLoggedOut(): void;
  /** The painted error screen. */
  children: ReactNode;
}

/** Adds the ways out where an error has taken the whole page. In a tab, the window around it has them. */
export const ErrorPage = observer(function ErrorPage({ onLoggedOut, children }: ErrorPageProps) {
  const { frame, session } = runtime;
  // What was typed waits for a message box, to which "Retry" may still lead.
  useEffect(leaveFirstWords, []);
  // The frame that tells it otherwise has gone.
  const room = { "--window-controls-right": `${windowControlsRoom(frame).right}px` };
  return (
    <div {...tabRing} style={{ ...room, height: "100%" } as CSSProperties}>
      <GateMenu showLogout={session.user !== null} onLoggedOut={onLoggedOut} />
      {children}
    </div>
  );
});
