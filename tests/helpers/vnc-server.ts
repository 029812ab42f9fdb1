import type { WebSocket } from "ws";

/** What a viewer has done on the screen, a line each, as in "key down 61". */
type Log = string[];

/** The length of each message by its type, from the bytes that have come of it. */
const lengths: Record<number, (message: Buffer) => number> = {
  0: () => 20,
  2: (message) => (message.length < 4 ? 4 : 4 + 4 * message.readUInt16BE(2)),
  3: () => 10,
  4: () => 8,
  5: () => 6,
  6: (message) => (message.length < 8 ? 8 : 8 + message.readUInt32BE(4)),
};

/** Answers a viewer as the server of a screen in one colour, without a password. */
export function serveVnc(socket: WebSocket, width: number, height: number): Log {
  const log: Log = [];
  let received = Buffer.alloc(0);
  let step = 0;
  const take = (length: number) => {
    const taken = received.subarray(0, length);
    received = received.subarray(length);
    return taken;
  };
  const greet = [
    { length: 12, answer: () => Buffer.from([1, 1]) },
    { length: 1, answer: () => Buffer.alloc(4) },
    { length: 1, answer: () => serverInit(width, height) },
  ];
  let isDrawn = false;

  socket.on("message", (data) => {
    received = Buffer.concat([received, Buffer.from(data as Buffer)]);
    for (;;) {
      const greeting = greet[step];
      if (greeting) {
        if (received.length < greeting.length) return;
        take(greeting.length);
        socket.send(greeting.answer());
        step++;
        continue;
      }
      const length = received.length > 0 && lengths[received[0] as number]?.(received);
      if (!length || received.length < length) return;
      const message = take(length);
      if (message[0] === 3 && !isDrawn) {
        isDrawn = true;
        socket.send(picture(width, height));
      }
      if (message[0] === 4) {
        log.push(`key ${message[1] ? "down" : "up"} ${message.readUInt32BE(4).toString(16)}`);
      }
      if (message[0] === 5) {
        log.push(`pointer ${message[1]} ${message.readUInt16BE(2)},${message.readUInt16BE(4)}`);
      }
      if (message[0] === 6) log.push(`clipboard ${message.subarray(8).toString("latin1")}`);
    }
  });
  socket.send(Buffer.from("RFB 003.008\n"));
  return log;
}

export function copiedText(text: string): Buffer {
  const head = Buffer.alloc(8);
  head[0] = 3;
  head.writeUInt32BE(text.length, 4);
  return Buffer.concat([head, Buffer.from(text, "latin1")]);
}

function serverInit(width: number, height: number): Buffer {
  const name = Buffer.from("Screen");
  const head = Buffer.alloc(24);
  head.writeUInt16BE(width, 0);
  head.writeUInt16BE(height, 2);
  // 32 bits a pixel, of which 24 count, in true colour with 8 bits for each.
  head.set([32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 16, 8, 0], 4);
  head.writeUInt32BE(name.length, 20);
  return Buffer.concat([head, name]);
}

function picture(width: number, height: number): Buffer {
  const head = Buffer.alloc(16);
  head.writeUInt16BE(1, 2);
  head.writeUInt16BE(width, 8);
  head.writeUInt16BE(height, 10);
  return Buffer.concat([head, Buffer.alloc(width * height * 4, 0x80)]);
}
