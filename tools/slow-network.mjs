// A network of a given speed between a browser and the local servers. Everything passes through it that any page, frame or
// worker asks for: the browser's own emulation gives each frame a line of its own.
import { connect, createServer } from 'node:net';

const packetBytes = 1460;
const tickMs = 5;
/** What a connection may have waiting before its server is held back. */
const maxWaitingBytes = 64 * 1024;

/** It leads to this machine only. */
export class SlowNetwork {
  /** @type {Map<import('node:net').Socket, { server: import('node:net').Socket, data: Buffer }>} */
  #lines = new Map();
  #budget = 0;
  #lastTick = performance.now();
  /** @type {import('node:net').Server[]} */
  #entrances = [];
  /** @type {NodeJS.Timeout | undefined} */
  #timer;

  /** @param {number} bytesPerSecond for all connections together @param {number} delayMs of each request */
  constructor(bytesPerSecond, delayMs) {
    this.bytesPerSecond = bytesPerSecond;
    this.delayMs = delayMs;
  }

  /**
   * For a browser that has it as its proxy. It speaks SOCKS 5, as far as browsers do.
   * @returns {Promise<string>} the address for the browser's setting
   */
  async listen() {
    return `socks5://127.0.0.1:${await this.#open(0, (client) => this.#askForPort(client))}`;
  }

  /**
   * For any browser: who comes to the port gets to the server that listens on another one.
   * @param {number} port 0 takes a free one. @param {number} serverPort
   * @returns {Promise<number>} the port
   */
  forward(port, serverPort) {
    return this.#open(port, (client) => setTimeout(() => this.#connect(client, serverPort), this.delayMs));
  }

  close() {
    clearInterval(this.#timer);
    for (const client of this.#lines.keys()) client.destroy();
    for (const entrance of this.#entrances) entrance.close();
  }

  /** @param {number} port @param {(client: import('node:net').Socket) => void} accept */
  async #open(port, accept) {
    const entrance = createServer((client) => {
      client.setNoDelay(true);
      client.on('error', () => {});
      accept(client);
    });
    await new Promise((resolve, reject) => {
      entrance.once('error', reject);
      entrance.listen(port, '127.0.0.1', () => resolve(undefined));
    });
    this.#entrances.push(entrance);
    this.#timer ??= setInterval(() => this.#deliver(), tickMs);
    return /** @type {import('node:net').AddressInfo} */ (entrance.address()).port;
  }

  /** @param {import('node:net').Socket} client */
  #askForPort(client) {
    client.once('data', () => {
      client.write(Buffer.from([5, 0]));
      // Version, command, reserved, kind of address, address, and the port in the last two bytes.
      client.once('data', (request) => {
        this.#connect(client, request.readUInt16BE(request.length - 2));
        setTimeout(() => client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0])), this.delayMs);
      });
    });
  }

  /** @param {import('node:net').Socket} client @param {number} port */
  #connect(client, port) {
    if (client.destroyed) return;
    const server = connect(port, '127.0.0.1');
    const line = { server, data: Buffer.alloc(0) };
    this.#lines.set(client, line);
    server.on('error', () => client.destroy());
    server.on('data', (data) => {
      line.data = Buffer.concat([line.data, data]);
      if (line.data.length > maxWaitingBytes) server.pause();
    });
    client.on('data', (data) => setTimeout(() => server.write(data), this.delayMs));
    client.on('close', () => {
      this.#lines.delete(client);
      server.destroy();
    });
  }

  /** Packets of all connections take turns. */
  #deliver() {
    const now = performance.now();
    this.#budget += ((now - this.#lastTick) / 1000) * this.bytesPerSecond;
    this.#lastTick = now;
    for (const [client, line] of this.#lines) {
      if (this.#budget <= 0) break;
      if (line.data.length) {
        const packet = line.data.subarray(0, packetBytes);
        line.data = line.data.subarray(packet.length);
        client.write(packet);
        this.#budget -= packet.length;
        // Its next turn comes after all others, in this very loop.
        this.#lines.delete(client);
        this.#lines.set(client, line);
      }
      if (line.data.length <= maxWaitingBytes) line.server.resume();
      if (line.server.readableEnded && !line.data.length) client.end();
    }
    // An idle network doesn't save up.
    this.#budget = Math.min(this.#budget, packetBytes);
  }
}
