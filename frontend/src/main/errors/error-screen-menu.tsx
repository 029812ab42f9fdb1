import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { runtime } from "../../runtime.ts";
import { windowControlsRoom } from "../frame/window-controls-room.ts";
import { GateMenu } from "../gates/gate-menu.tsx";

/** The ways out where an error has taken the whole page. In a tab, the window around it has them. */
export const ErrorScreenMenu = observer(function ErrorScreenMenu(props: { onLoggedOut(): void }) {
  const { frame, session } = runtime;
  // The frame that tells it otherwise has gone.
  const room = { "--window-controls-right": `${windowControlsRoom(frame).right}px` };
  return (
    <div style={room as CSSProperties}>
      <GateMenu showLogout={session.user !== null} {...props} />
    </div>
  );
});
