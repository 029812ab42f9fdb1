/*
 * Lets zooming be tried by hand on a picture and on a sandboxed page, each in its own zoomable
 * preview. One piece of state, whether the pointer is on the picture, decides which preview is
 * active. The framed page can post a message to its parent, parsed as JSON from the content of its
 * text area.
 */
import { useState } from "react";
import styled from "styled-components";
import { ZoomablePreview } from "../../components/zoomable-preview/zoomable-preview.tsx";
import { samplePicture } from "../sample-picture.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Box = styled.div`
  width: 400px;
  height: 225px;
  border: 1px solid var(--border);

  img,
  iframe {
    width: 100%;
    height: 100%;
    border: none;
  }
`;

/** Its controls lie at the bottom, which the layer for dragging leaves free. */
const framePage = `<body style="margin: 0; height: 100vh; display: grid; align-content: end; background: linear-gradient(#f97316, #2563eb)">
<textarea aria-label="Message">{"type": "tovane-preview-zoom", "clientX": 200, "clientY": 220, "deltaY": -20}</textarea>
<button onclick="parent.postMessage(JSON.parse(this.previousElementSibling.value), '*')">Send</button>`;

function Content() {
  // Both previews compare this flag with their own name, so exactly one is active. At the start it
  // is false: the picture gets false === true, the frame false === false, which is true.
  const [isAtPicture, setAtPicture] = useState(false);
  const samples = {
    picture: <img src={samplePicture} alt="" draggable={false} />,
    frame: <iframe title="Preview page" sandbox="allow-scripts" srcDoc={framePage} />,
  };
  return (
    <Sample name="ZoomablePreview: the keys go to the picture while the pointer is on it, else to the frame">
      {Object.entries(samples).map(([name, sample]) => (
        <Box
          key={name}
          onPointerEnter={() => setAtPicture(name === "picture")}
          onPointerLeave={() => setAtPicture(false)}
        >
          <ZoomablePreview active={isAtPicture === (name === "picture")}>{sample}</ZoomablePreview>
        </Box>
      ))}
    </Sample>
  );
}

export const section: GallerySection = { title: "Preview", Content };
