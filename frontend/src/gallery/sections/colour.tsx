/*
 * Lets a maintainer type a CSS colour and see the toolbar palette derived from it, both applied to
 * a small mock toolbar and listed value by value. The palette is recomputed on every keystroke, so
 * half-typed colours pass through here as well.
 */
import { useState } from "react";
import styled from "styled-components";
import { resolveBrowserToolbarPalette } from "../../components/color/toolbar-palette.ts";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { type GallerySection, Sample } from "../section.tsx";

const Toolbar = styled.div`
  display: flex;
  align-items: center;
  gap: 12px;
  width: 480px;
  padding: 8px 12px;
  border: 1px solid var(--browser-toolbar-border);
  background: var(--browser-toolbar-bg);
  color: var(--browser-toolbar-fg);
`;

const Omnibox = styled.div`
  flex: 1;
  padding: 4px 12px;
  border: 1px solid var(--browser-omnibox-border);
  border-radius: 14px;
  background: var(--browser-omnibox-bg);
`;

/**
 * The three columns correspond to the three elements that Content emits per palette entry: swatch,
 * name and value. Adding an element there without a column here would shift all later rows.
 */
const Swatches = styled.dl`
  display: grid;
  grid-template-columns: 32px 260px auto;
  gap: 4px 12px;
  align-items: center;
  font-family: var(--font-mono);
  font-size: 12px;
`;

const Swatch = styled.span`
  height: 16px;
  border: 1px solid var(--border);
`;

function Content() {
  const [color, setColor] = useState("rebeccapurple");
  // The result doubles as a style object: its entries are set on Toolbar, whose rules and those of
  // Omnibox read the --browser-* variables. An input that yields no palette shows the error text
  // instead.
  const palette = resolveBrowserToolbarPalette(color, false);
  return (
    <Sample name="resolveBrowserToolbarPalette">
      <FieldLabel label="Any CSS colour">
        <TextInput value={color} onChange={({ target }) => setColor(target.value)} />
      </FieldLabel>
      {palette ? (
        <>
          <Toolbar style={palette}>
            Toolbar <Omnibox>example.com</Omnibox>
          </Toolbar>
          <Swatches>
            {Object.entries(palette).map(([name, value]) => [
              <Swatch key={name} style={{ background: value }} />,
              <dt key={`${name} name`}>{name}</dt>,
              <dd key={`${name} value`}>{value}</dd>,
            ])}
          </Swatches>
        </>
      ) : (
        <FieldError>No palette</FieldError>
      )}
    </Sample>
  );
}

export const section: GallerySection = { title: "Colour", Content };
