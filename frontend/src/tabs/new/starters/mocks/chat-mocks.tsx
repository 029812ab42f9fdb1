/*
 * Draws still pictures of chat programs, each showing the same kind of three-message exchange
 * under a given title. MockChatPreview uses the id twice, once to pick the look and once to pick
 * the messages, and passes both on. The looks differ in their header, colours and input bar, but
 * share Screen for the vertical layout and Bubbles for the conversation. Nothing can be typed or
 * sent, and the translated texts are produced during render.
 */
import { t } from "@lingui/core/macro";
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { DotsThreeVerticalIcon } from "@phosphor-icons/react/DotsThreeVertical";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { PaperclipIcon } from "@phosphor-icons/react/Paperclip";
import { PaperPlaneRightIcon } from "@phosphor-icons/react/PaperPlaneRight";
import { VideoCameraIcon } from "@phosphor-icons/react/VideoCamera";
import type { ComponentType, CSSProperties, ReactNode } from "react";
import { initialOf } from "#shared/runtime/ground/icons/first-character.ts";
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

/** The agent writes, the user answers, the agent writes again. */
type Messages = { time: string; text: string }[];

interface ChatProps {
  title: string;
  messages: Messages;
}

const muted = "#8a97a3";

/**
 * The keys match the cases in mockChatMessages; a new look usually needs an entry in both places.
 * The components are hoisted function declarations, so they can be named here before they appear.
 */
const chats: Partial<Record<string, ComponentType<ChatProps>>> = {
  research: MockPhoneMessages,
  scheduler: MockNightMessenger,
  support: MockSupportWidget,
};

/**
 * An id that neither the table nor the switch lists gets MockDarkMessenger together with the
 * default messages. The title is shown as passed in, without translation here.
 */
export function MockChatPreview({ id, title }: { id: string; title: string }) {
  const Chat = chats[id] ?? MockDarkMessenger;
  return (
    <Canvas $width={384} $height={216}>
      <Chat title={title} messages={mockChatMessages(id)} />
    </Canvas>
  );
}

/**
 * Order carries meaning, because Bubbles treats the second entry as the user's own message. The
 * texts also serve as React keys there, so they must differ within one conversation.
 */
function mockChatMessages(id: string): Messages {
  switch (id) {
    // The first time, 08:12, is repeated by hand in the "Today 8:12 AM" line of MockPhoneMessages,
    // which shows no times in its bubbles.
    case "research":
      return [
        { time: "08:12", text: t`Your weekly briefing is ready, with 6 new sources.` },
        { time: "08:14", text: t`Summarize the top one` },
        { time: "08:14", text: t`A rival cut prices by 20%. Two of your deals compare you.` },
      ];
    case "scheduler":
      return [
        { time: "09:30", text: t`Everyone is free on Thursday at 2.` },
        { time: "09:31", text: t`Book it` },
        { time: "09:31", text: t`Booked, and the invitations are out.` },
      ];
    // MockSupportWidget does not ask for times, so these stay out of sight.
    case "support":
      return [
        { time: "11:05", text: t`I answered 14 tickets. One needs your decision.` },
        { time: "11:06", text: t`Show me` },
        { time: "11:06", text: t`An order arrived broken. Approve a refund?` },
      ];
    default:
      return [
        { time: "07:45", text: t`3 emails need you. I drafted replies to the rest.` },
        { time: "07:48", text: t`Send the one to Priya` },
        { time: "07:48", text: t`Sent. Shall I send the others too?` },
      ];
  }
}

/**
 * With space-between and no gap, the header goes to the top, the input bar to the bottom, and
 * whatever lies between shares the free height.
 */
function Screen(props: ShapeProps) {
  return <Stack height="100%" gap={0} fontSize={10} justifyContent="space-between" {...props} />;
}

/**
 * The title is taken out of the props because the rest are passed on as styles of the disc. A
 * caller's colour or size replaces the defaults, since the styles are spread last.
 */
function Letter({ title, ...style }: { title: string } & ShapeProps) {
  return (
    <Dot size={24} color="white" {...style}>
      {initialOf(title)}
    </Dot>
  );
}

/**
 * Taking all the free width pushes whatever follows in the header, such as the menu icon, to the
 * right edge.
 */
function Contact({ title, status }: { title: string; status: string }) {
  return (
    <Stack flex={1} gap={0}>
      <b>{title}</b>
      <Text opacity={0.7}>{status}</Text>
    </Stack>
  );
}

interface BubblesProps {
  messages: Messages;
  /**
   * Spread onto the bubble after its radius of 10, so a style given here can replace that radius
   * too.
   */
  incoming: CSSProperties;
  outgoing: CSSProperties;
  /**
   * When left out, the times are not drawn, though the messages still carry them.
   */
  hasTimes?: boolean;
  /**
   * Placed to the left of every incoming bubble, so it appears twice in a three-message chat.
   */
  beforeIncoming?: ReactNode;
  belowOutgoing?: ReactNode;
}

/**
 * The two optional nodes stay together in extra, while the other props are named. An own message
 * is aligned to the right and an incoming one to the left.
 */
function Bubbles({ messages, incoming, outgoing, hasTimes, ...extra }: BubblesProps) {
  return (
    <Stack paddingInline={10}>
      {messages.map(({ time, text }, index) => {
        // Holds only for the pattern of agent, user, agent. A second user reply at index 3 would
        // be drawn as incoming.
        const isOwn = index === 1;
        return (
          <Stack key={text} gap={1} alignItems={isOwn ? "end" : "start"}>
            <Row>
              {!isOwn && extra.beforeIncoming}
              <Pill borderRadius={10} {...(isOwn ? outgoing : incoming)}>
                {text} {hasTimes && <small>{isOwn ? `${time} ✓✓` : time}</small>}
              </Pill>
            </Row>
            {isOwn && extra.belowOutgoing}
          </Stack>
        );
      })}
    </Stack>
  );
}

function MockDarkMessenger({ title, messages }: ChatProps) {
  // Both are style objects, ready to be spread onto shapes. The panel colour is shared by the
  // header, the day label, the incoming bubbles and the input field.
  const [panel, accent] = [{ background: "#202c33" }, { background: "#00a884" }];
  return (
    <Screen background="#0b141a" color="#e9edef">
      <Row padding={7} {...panel}>
        <CaretLeftIcon />
        <Letter title={title} {...accent} />
        <Contact title={title} status={t`online`} />
        <DotsThreeVerticalIcon size={14} weight="bold" />
      </Row>
      <Pill alignSelf="center" fontSize={8} color={muted} {...panel}>{t`TODAY`}</Pill>
      <Bubbles messages={messages} hasTimes incoming={panel} outgoing={{ background: "#005c4b" }} />
      <Row padding={7}>
        <Pill flex={1} textAlign="left" color={muted} {...panel}>{t`Message`}</Pill>
        <Dot size={22} {...accent}>
          <PaperPlaneRightIcon weight="fill" />
        </Dot>
      </Row>
    </Screen>
  );
}

function MockPhoneMessages({ title, messages }: ChatProps) {
  // Grey is a style object to spread, while blue is a bare colour, because it is needed as an icon
  // colour as well as a bubble background.
  const [grey, blue] = [{ background: "#e9e9eb" }, "#0a84ff"];
  return (
    <Screen background="white" color="#111">
      <Spread padding="5px 10px" background="#f6f6f7">
        <CaretLeftIcon size={14} color={blue} />
        <Stack alignItems="center" gap={1}>
          <Letter title={title} background={muted} />
          {title} ›
        </Stack>
        <VideoCameraIcon size={14} color={blue} />
      </Spread>
      <Text alignSelf="center" fontSize={8} color={muted}>{t`iMessage · Today 8:12 AM`}</Text>
      <Bubbles
        messages={messages}
        incoming={grey}
        outgoing={{ background: blue, color: "white" }}
        belowOutgoing={<Text fontSize={8} color={muted}>{t`Delivered`}</Text>}
      />
      <Row padding={7} color={muted}>
        <Dot size={20} {...grey}>
          +
        </Dot>
        <Pill flex={1} textAlign="left" border={outline}>
          iMessage
        </Pill>
      </Row>
    </Screen>
  );
}

/**
 * The two small outlined squares in the header are Dots whose radius of 2 replaces the round
 * default. Their borders use currentcolor and so come out muted.
 */
function MockNightMessenger({ title, messages }: ChatProps) {
  const panel = { background: "#17212b" };
  return (
    <Screen background="#0e1621" color="white">
      <Row padding={7} {...panel}>
        <Letter title={title} background="#5288c1" />
        <Contact title={title} status={t`last seen recently`} />
        <Dot size={10} borderRadius={2} border={outline} color={muted} />
        <Dot size={10} borderRadius={2} border={outline} color={muted} />
      </Row>
      <Bubbles
        messages={messages}
        hasTimes
        incoming={{ background: "#182533" }}
        outgoing={{ background: "#2b5278" }}
      />
      <Row padding={9} color={muted} {...panel}>
        <PaperclipIcon size={14} />
        <Text flex={1}>{t`Write a message...`}</Text>
        <MicrophoneIcon size={14} />
      </Row>
    </Screen>
  );
}

function MockSupportWidget({ title, messages }: ChatProps) {
  // Used for the header and for the user's bubble, so the two always match.
  const brand = { background: "#5b4be0", color: "white" };
  return (
    <Screen background="white" color="#1f2328">
      <Row padding={10} gap={14} {...brand}>
        <Faces size={22} />
        <Contact title={title} status={t`Replies in about a minute`} />
      </Row>
      <Bubbles
        messages={messages}
        incoming={{ background: "#f0f1f4" }}
        outgoing={brand}
        beforeIncoming={<Dot size={14} background="#f5a97f" />}
      />
      <Spread padding={10} borderTop="1px solid #e3e6ea" color={muted}>
        {t`Write a reply...`}
        <PaperPlaneRightIcon size={14} />
      </Spread>
    </Screen>
  );
}
