/*
 * Shows a live session that sends its screen as pictures, and carries the user's input back. The
 * component opens a view of the session for its address, and two effects attach to it once it is
 * there: `showFrames` paints and acknowledges the frames, `connectUser` passes on pointer, keys
 * and clipboard. Each returns a disposer, so a new view or an unmount detaches them. The first
 * picture and any error of the stream are told to the parent through effects.
 */
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import styled from "styled-components";
import type { LiveSessionView } from "#shared/runtime/computers/live-session/live-session-store.ts";
import { LiveSessionStream } from "#shared/runtime/computers/live-session/live-session-stream.ts";
import { keysOf } from "#shared/runtime/computers/live-session/screen-input.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { LiveSessionInput } from "#shared/types/live-session.ts";
import { runtime } from "../../runtime.ts";
import { takeCopiedText } from "./copied-text.ts";
import { followSight } from "./follow-sight.ts";
import { FramePainter } from "./frame-painter.ts";
import { takeKeyboard } from "./take-keyboard.ts";
import { takePointer } from "./take-pointer.ts";
import { type ScreenViewerProps, ViewerFrame } from "./viewer-frame.tsx";

const Canvas = styled.canvas`
  display: block;
  width: 100%;
  height: 100%;
  object-fit: contain;
`;

/** Shows a screen that comes as pictures. */
export const FrameViewer = observer(function FrameViewer(props: ScreenViewerProps) {
  const { url, readonly, onConnect, onError } = props;
  const box = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const [view, setView] = useState<LiveSessionView | null>(null);
  const [hasPicture, setHasPicture] = useState(false);
  const error = view?.stream.error ?? null;
  // Effect events call the parent's latest callbacks without making them a reason for the effects
  // below to run again.
  const tellConnected = useEffectEvent(() => onConnect?.());
  const tellError = useEffectEvent((reason: string) => onError?.(reason));

  useEffect(() => {
    const view = runtime.liveSession.openView(LiveSessionStream, url);
    setView(view);
    return () => view.close();
  }, [url]);

  useEffect(() => {
    if (!view || !box.current || !canvas.current) return;
    return showFrames(view, box.current, canvas.current, () => setHasPicture(true));
  }, [view]);

  // Apart from the effect that paints, so that a change of `readonly` binds the input anew and
  // leaves the painter alone.
  useEffect(() => {
    if (!view || !box.current || !canvas.current) return;
    return connectUser(view, box.current, canvas.current, readonly);
  }, [view, readonly]);

  // `hasPicture` is never set back to false, so further frames do not report the connection again.
  useEffect(() => {
    if (hasPicture) tellConnected();
  }, [hasPicture]);

  useEffect(() => {
    if (error) tellError(error);
  }, [error]);

  return (
    <ViewerFrame
      ref={box}
      hasPicture={hasPicture}
      isCutOff={view?.stream.isCutOff && !readonly}
      error={error}
    >
      <Canvas ref={canvas} />
    </ViewerFrame>
  );
});

/** Draws the frames while somebody can see them. */
function showFrames(
  { setVisible, stream }: LiveSessionView,
  box: HTMLElement,
  canvas: HTMLCanvasElement,
  onPicture: () => void,
): Disposer {
  // The acknowledgement goes out once the painter is done with a frame; frames that it skipped get
  // none.
  const painter = new FramePainter(canvas, ({ id }) => {
    stream.sendAck(id);
    onPicture();
  });
  let stopPainting: Disposer | undefined;
  const stopFollowing = followSight(box, (isSeen) => {
    setVisible(isSeen);
    // Sight can be reported twice with the same answer, so the old reaction ends before another
    // begins; otherwise two would feed the painter.
    stopPainting?.();
    stopPainting = undefined;
    if (!isSeen) return;
    // Fires at once, so that the frame already in the stream shows when the element comes into
    // sight, without waiting for the next.
    stopPainting = reaction(
      () => stream.frame,
      (frame) => frame && painter.show(frame),
      { fireImmediately: true },
    );
  });
  return () => {
    stopFollowing();
    stopPainting?.();
    painter.close();
  };
}

/** Takes what the user does there to the screen, and what is copied on the screen to the user. */
function connectUser(
  { stream }: LiveSessionView,
  box: HTMLElement,
  canvas: HTMLCanvasElement,
  readonly: boolean,
): Disposer {
  // With `readonly` the listeners stay attached but their input is dropped here; text copied on
  // the screen still reaches the user.
  const send = (input: LiveSessionInput) => {
    if (!readonly) stream.sendInput(input);
  };
  const disposers = new Disposers();
  disposers.add(
    takePointer(box, canvas, send),
    takeKeyboard(box, {
      // Only the press is sent, as one message with all its keys; the release of a key sends
      // nothing.
      press: (event) => event.type === "keydown" && send({ kind: "key", keys: keysOf(event) }),
      type: (sign) => send({ kind: "key", keys: [sign] }),
      paste: (text) => send({ kind: "clipboard", text }),
    }),
    reaction(
      () => stream.clipboard,
      (copied) => copied && void takeCopiedText(box, copied.text),
    ),
  );
  return () => disposers.dispose();
}
