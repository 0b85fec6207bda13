// Simulates a slow network between a browser and the local servers. All pages, frames and workers share its speed. The
// browser's own emulation would give each frame the full speed.
import { connect, createServer } from 'node:net';

const packetBytes = 1460;
const tickMs = 5;
/** If more bytes than this wait to be sent to the browser, the server has to pause. */
const maxWaitingBytes = 64 * 1024;

/** A slow connection between browsers and the servers on this machine. */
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
   * Starts a proxy for a browser. It supports what browsers use of SOCKS 5.
   * @returns {Promise<string>} the address for the browser's setting
   */
  async listen() {
    return `socks5://127.0.0.1:${await this.#open(0, (client) => this.#askForPort(client))}`;
  }

  /**
   * Opens a port that leads to `serverPort`. Browsers need no proxy for it.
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
      // Reads the server's port, which is in the last two bytes of the browser's request.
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

  /** Sends waiting packets, one for each connection in turn, as many as the network's speed allows. */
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
        // Moves the connection to the end of the map. So the loop serves all others before it comes back to this one.
        this.#lines.delete(client);
        this.#lines.set(client, line);
      }
      if (line.data.length <= maxWaitingBytes) line.server.resume();
      if (line.server.readableEnded && !line.data.length) client.end();
    }
    // Limits the bytes that may be sent at once: without this, a pause would make the network faster afterwards.
    this.#budget = Math.min(this.#budget, packetBytes);
  }
}
