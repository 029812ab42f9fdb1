/*
 * Draws small still pictures of made-up apps, one of which is chosen by a starter's id.
 * MockAppPreview looks the id up in a table and renders the match inside a fixed 384 by 216 canvas
 * that is scaled to its container. The apps are built from the shared shapes plus three local
 * ones, Screen, Tile and Title, whose defaults a caller can override. There is no state and
 * nothing reacts to input. Texts marked with t are translated during render, which is why the
 * lists holding them sit inside the components.
 */
import { t } from "@lingui/core/macro";
import type { ComponentType } from "react";
import {
  Canvas,
  Dot,
  Faces,
  outline,
  Pill,
  Row,
  type ShapeProps,
  Spread,
  Stack,
  Text,
} from "./mock-parts.tsx";

const muted = "#8a8f98";
const blue = "#4169e1";
const green = "#2f9e63";

/**
 * The components are function declarations further down; hoisting lets this table refer to them
 * before they appear. Assistant is left out because it is the fallback.
 */
const apps: Partial<Record<string, ComponentType>> = {
  habit: Habits,
  expenses: Expenses,
  booking: Booking,
  team: Board,
  crm: Clients,
};

/**
 * Sizes inside the mocks are pixels on the 384 by 216 canvas, not on the page. Canvas scales by
 * container height over 216, so a container 108 pixels high shows everything at half size, 192
 * pixels wide.
 */
export function MockAppPreview({ id }: { id: string }) {
  // An id without an entry gives undefined, and the card then shows Assistant instead of an empty
  // canvas.
  const App = apps[id] ?? Assistant;
  return (
    <Canvas $width={384} $height={216}>
      <App />
    </Canvas>
  );
}

/**
 * The caller's props, children included, are spread last and so replace these defaults: Assistant
 * turns the column into a row and drops the padding of 14 to 0.
 */
function Screen(props: ShapeProps) {
  return (
    <Stack
      height="100%"
      padding={14}
      background="#f5f6f8"
      color="#1f2328"
      fontSize={10}
      {...props}
    />
  );
}

function Tile(props: ShapeProps) {
  return <Stack padding={7} borderRadius={7} background="white" {...props} />;
}

function Title(props: ShapeProps) {
  return <Text fontSize={14} fontWeight={700} {...props} />;
}

/**
 * Canvas forbids line wrapping, so the long message tile has to set whiteSpace to normal. The
 * outline border uses currentcolor, which is how the suggestion pills get accent borders from the
 * colour set on their row.
 */
function Assistant() {
  const accent = "#d9774b";
  return (
    <Screen flexDirection="row" padding={0} background="#fdfaf5">
      <Stack width={100} padding={10} gap={8} background="#f2ebe0">
        <Title>Tolvy</Title>
        <Tile padding={4}>{t`Today`}</Tile>
        <Text>{t`Trip to Porto`}</Text>
        <Text>{t`Gift ideas`}</Text>
        <Text>{t`Weekly plan`}</Text>
        <Row marginTop="auto">
          <Dot size={12} background={accent} /> Mara
        </Row>
      </Stack>
      <Stack flex={1} padding={12} gap={10}>
        <Title>{t`Good morning, Mara`}</Title>
        <Tile whiteSpace="normal">{t`You have two meetings today, and the afternoon is free.`}</Tile>
        <Row color={accent} fontSize={9}>
          {[t`Plan my day`, t`Add a task`, t`Take a note`].map((label) => (
            <Pill key={label} border={outline}>
              {label}
            </Pill>
          ))}
        </Row>
        <Tile marginTop="auto" flexDirection="row" justifyContent="space-between" color={muted}>
          {t`Ask anything`}
          <Dot size={14} background={accent} />
        </Tile>
      </Stack>
    </Screen>
  );
}

/**
 * Two habits out of three are done, and that number is written in several places: the 2/3 label,
 * the 67% ring and the index < 2 tests. The week row also marks two days, Monday and Tuesday, to
 * fit the date above it. Days are listed with two letters because they serve as keys; the single
 * letters shown repeat T and S.
 */
function Habits() {
  return (
    <Screen alignItems="center" background="#dff2e5">
      <Tile width={190} padding={12} gap={9}>
        <Spread>
          <Stack gap={0}>
            <Title>{t`Today`}</Title>
            <Text color={muted}>{t`Tuesday, 14 May`}</Text>
          </Stack>
          <Dot size={34} background={`conic-gradient(${green} 67%, #e3e6ea 0)`}>
            <Dot size={26} background="white">
              2/3
            </Dot>
          </Dot>
        </Spread>
        {[t`Morning walk`, t`Read 20 pages`, t`Stretch`].map((habit, index) => (
          <Row key={habit}>
            <Dot size={16} color="white" background={index < 2 ? green : "#e3e6ea"}>
              {index < 2 && "✓"}
            </Dot>
            <Text textDecoration={index < 2 ? "line-through" : "none"}>{habit}</Text>
          </Row>
        ))}
        <Spread>
          {["Mo", "Tu", "We", "Th", "Fr", "Sa", "Su"].map((day, index) => (
            <Dot key={day} size={18} {...(index < 2 && { background: green, color: "white" })}>
              {day[0]}
            </Dot>
          ))}
        </Spread>
      </Tile>
    </Screen>
  );
}

function Expenses() {
  // Columns are badge, merchant, detail and amount, read by position below. The badge is the React
  // key, so it must differ between rows.
  const payments = [
    ["GM", "Green Market", t`Groceries · Today`, "−$42.10"],
    ["CR", "City Rail", t`Transport · Monday`, "−$18.00"],
    ["LB", "Little Bean", t`Coffee · Sunday`, "−$4.80"],
  ];
  return (
    <Screen background="#14171f" color="white">
      <Spread>
        <Text color={muted}>{t`Spent in May`}</Text>
        <Pill background="#fff2">{t`Budget`} $2,000</Pill>
      </Spread>
      <Row>
        <Title fontSize={24}>$1,284.50</Title>
        <Pill background="#2f9e6333" color="#5fd896">
          ↓ 12%
        </Pill>
      </Row>
      {payments.map(([badge, merchant, detail, amount]) => (
        <Tile key={badge} flexDirection="row" alignItems="center" background="#fff1">
          <Dot size={24} background={blue}>
            {badge}
          </Dot>
          <Stack flex={1} gap={0}>
            {merchant}
            <Text color={muted}>{detail}</Text>
          </Stack>
          {amount}
        </Tile>
      ))}
    </Screen>
  );
}

function Booking() {
  // Style sets that are spread onto a Tile only when a condition holds; spreading false adds
  // nothing.
  const chosen = { background: "#b0487a", color: "white" };
  const taken = { textDecoration: "line-through", color: muted };
  // The picked day and time must agree with the confirm button: index 1 is Tue, its number is 13 +
  // 1 = 14, and the highlighted slot is 2:30.
  return (
    <Screen background="#fbf1f5" textAlign="center">
      <Title>Salon Verbena</Title>
      <Text color={muted}>{t`Haircut · 45 min · with Noor`}</Text>
      <Row>
        {[t`Mon`, t`Tue`, t`Wed`, t`Thu`, t`Fri`].map((day, index) => (
          <Tile key={day} flex={1} gap={0} {...(index === 1 && chosen)}>
            {day}
            <b>{13 + index}</b>
          </Tile>
        ))}
      </Row>
      <Row display="grid" gridTemplateColumns="repeat(3, 1fr)">
        {["9:00", "10:30", "12:00", "2:30", "4:00", "5:30"].map((time) => (
          <Tile key={time} {...(time === "2:30" && chosen)} {...(time === "10:30" && taken)}>
            {time}
          </Tile>
        ))}
      </Row>
      <Tile marginTop="auto" {...chosen}>{t`Confirm Tue 14 at 2:30`}</Tile>
    </Screen>
  );
}

function Board() {
  // The count is written by hand and not taken from the cards: To do says 3 and draws two cards.
  // Names and cards are also React keys, so they must stay distinct after translation.
  const columns = [
    { name: t`To do`, count: 3, tag: "#f0a63c", cards: [t`Pricing page`, t`Welcome email`] },
    { name: t`In progress`, count: 2, tag: blue, cards: [t`New search`, t`Dark mode`] },
    { name: t`Done`, count: 5, tag: green, cards: [t`Sign-up form`, t`Help centre`] },
  ];
  // Makes one card look as if it is being dragged: column 1, row 0, which is New search. Rotation
  // does not affect layout, so the neighbouring cards stay where they are.
  const lifted = { rotate: "-3deg", boxShadow: "0 4px 10px #0003" };
  return (
    <Screen gap={12}>
      <Row>
        <Title>{t`Launch board`}</Title>
        <Text flex={1} color={muted}>{t`Sprint 12`}</Text>
        <Faces size={16} />
        <Pill marginLeft={6} background={blue} color="white">{t`Share`}</Pill>
      </Row>
      <Row gap={10}>
        {columns.map(({ name, count, tag, cards }, column) => (
          <Stack key={name} flex={1}>
            <Spread>
              <b>{name}</b>
              {count}
            </Spread>
            {cards.map((card, row) => (
              <Tile
                key={card}
                opacity={column === 2 ? 0.55 : 1}
                {...(column === 1 && row === 0 && lifted)}
              >
                <Pill width={26} padding={2} background={tag} />
                {card}
                <Dot size={12} alignSelf="end" background="#f5a97f" />
              </Tile>
            ))}
          </Stack>
        ))}
      </Row>
    </Screen>
  );
}

function Clients() {
  // Read by position as initials, company, stage, colour and value. The colour fills both the disc
  // and the stage pill. The total at the bottom is fixed text that matches these rows: 24,000 +
  // 8,500 + 41,000 = 73,500.
  const deals = [
    ["NF", "Norvik Foods", t`Proposal`, "#fdecc8", "$24,000"],
    ["AP", "Alder Print", t`Contacted`, "#dce6fd", "$8,500"],
    ["KL", "Kestrel Labs", t`Won`, "#d5f0df", "$41,000"],
  ];
  // Shared by the header and the deal rows so that their columns line up. Its display value
  // replaces the flex column that Tile gets from Stack.
  const table = {
    display: "grid",
    gridTemplateColumns: "2fr 1.3fr 1fr",
    placeItems: "center start",
  };
  return (
    <Screen>
      <Row>
        <Title flex={1}>{t`Clients`}</Title>
        <Pill background="white" color={muted}>{t`Search deals...`}</Pill>
        <Pill background={blue} color="white">{t`+ New deal`}</Pill>
      </Row>
      <Tile {...table} background="none" color={muted} paddingBlock={2}>
        <Text>{t`Company`}</Text>
        <Text>{t`Stage`}</Text>
        <Text>{t`Value`}</Text>
      </Tile>
      {deals.map(([initials, company, stage, colour, value]) => (
        <Tile key={company} {...table}>
          <Row>
            <Dot size={20} background={colour} fontSize={8}>
              {initials}
            </Dot>
            {company}
          </Row>
          <Pill background={colour}>{stage}</Pill>
          {value}
        </Tile>
      ))}
      <Row justifyContent="end">
        {t`3 open deals`} <b>$73,500</b>
      </Row>
    </Screen>
  );
}
