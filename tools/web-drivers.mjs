// Controls Debian's Firefox and WebKit with WebDriver commands. Firefox gets them through a socket, because Debian
// lacks the program that translates WebDriver's HTTP requests for it.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { makeTemporaryFolder } from './folders.mjs';

/** Time limit for each response of a browser, in milliseconds: a browser can freeze. */
const patience = 60_000;
const windowSize = { width: 900, height: 800 };
/** In WebDriver's responses, an element's id has this key. */
const elementKey = 'element-6066-11e4-a52e-4f735466cecf';

/** @typedef {(command: string, parameters?: object) => Promise<any>} SendCommand */
/** @typedef {{ x: number, y: number }} Point */

/** Controls a browser window with a mouse. */
export class WebDriver {
  /** @param {SendCommand} send @param {() => Promise<void>} close */
  constructor(send, close) {
    this.send = send;
    this.close = close;
  }

  /** @param {string} url */
  async open(url) {
    await this.send('window/rect', windowSize);
    await this.send('url', { url });
  }

  /** @param {string} expression In the page or, with `isInFrame`, in its only frame. */
  async evaluate(expression, isInFrame = false) {
    await this.send('frame', { id: null });
    if (isInFrame) {
      const frame = await this.send('element', { using: 'css selector', value: 'iframe' });
      await this.send('frame', { id: frame });
    }
    return this.send('execute/sync', { script: `return ${expression}`, args: [] });
  }

  /** @param {string} expression */
  async waitFor(expression, isInFrame = false) {
    for (const end = Date.now() + patience / 2; Date.now() < end; await wait(50)) {
      const value = await this.evaluate(expression, isInFrame).catch(() => undefined);
      if (value) return value;
    }
    throw new Error(`never came to be: ${expression}`);
  }

  /** Clicks in the frame that was used last. @param {Point} point */
  async click({ x, y }) {
    const move = (/** @type {number} */ distance) => ({ type: 'pointerMove', duration: 50, x: x - distance, y });
    const press = [
      { type: 'pointerDown', button: 0 },
      { type: 'pause', duration: 50 },
      { type: 'pointerUp', button: 0 },
    ];
    const actions = [move(10), move(0), { type: 'pause', duration: 300 }, ...press];
    await this.send('actions', { actions: [{ type: 'pointer', id: 'mouse', actions }] });
  }
}

/** @type {Readonly<Record<string, string>>} */
const firefoxCommands = {
  'window/rect': 'WebDriver:SetWindowRect',
  url: 'WebDriver:Navigate',
  frame: 'WebDriver:SwitchToFrame',
  element: 'WebDriver:FindElement',
  'execute/sync': 'WebDriver:ExecuteScript',
  actions: 'WebDriver:PerformActions',
};

export async function launchFirefox() {
  const profile = makeTemporaryFolder('firefox');
  const settings = { 'marionette.port': 0, 'media.autoplay.default': 0, 'media.autoplay.blocking_policy': 0 };
  const lines = Object.entries(settings).map(([name, value]) => `user_pref("${name}", ${value});`);
  writeFileSync(path.join(profile, 'user.js'), lines.join('\n'));
  const close = start('firefox-esr', ['--headless', '--marionette', '--no-remote', '--profile', profile]);
  try {
    const portFile = path.join(profile, 'MarionetteActivePort');
    const port = await waitUntil(() => existsSync(portFile) && Number(readFileSync(portFile, 'utf8')));
    const send = await talkToFirefox(port);
    await send('WebDriver:NewSession', {});
    const sendCommand = (/** @type {string} */ command, /** @type {any} */ parameters) => {
      const element = parameters.id?.[elementKey];
      return send(firefoxCommands[command], element ? { element } : parameters);
    };
    return new WebDriver(sendCommand, close);
  } catch (error) {
    await close();
    throw error;
  }
}

/** Returns a function that sends commands. Messages are JSON with their length in front. @param {number} port */
async function talkToFirefox(port) {
  /** @type {Map<number, (answer: any[]) => void>} */
  const waiting = new Map();
  let received = Buffer.alloc(0);
  let lastId = 0;
  const socket = connect(port, '127.0.0.1');
  /** @type {Promise<any>} */
  const greeting = new Promise((resolve, reject) => {
    waiting.set(0, resolve);
    socket.on('error', reject);
  });
  socket.on('data', (data) => {
    received = Buffer.concat([received, data]);
    for (;;) {
      const start = received.indexOf(':') + 1;
      const end = start + Number(received.subarray(0, start - 1));
      if (!start || received.length < end) return;
      const message = JSON.parse(received.subarray(start, end).toString());
      received = received.subarray(end);
      waiting.get(message[1] ?? 0)?.(message);
    }
  });
  await greeting;
  return async (/** @type {string} */ command, /** @type {object} */ parameters) => {
    const id = ++lastId;
    const message = JSON.stringify([0, id, command, parameters]);
    socket.write(`${Buffer.byteLength(message)}:${message}`);
    const [, , error, result] = await new Promise((resolve, reject) => {
      waiting.set(id, resolve);
      setTimeout(() => reject(new Error('Firefox is silent.')), patience).unref();
    });
    if (error) throw new Error(error.message);
    return result?.value;
  };
}

/** @param {NodeJS.ProcessEnv} env Names a screen and a sound server. */
export async function launchWebKit(env) {
  const port = await findFreePort();
  const stop = start('WebKitWebDriver', [`--port=${port}`], env);
  /** @param {string} method @param {string} address @param {object} [parameters] */
  const request = async (method, address, parameters) => {
    const body = parameters && JSON.stringify(parameters);
    const signal = AbortSignal.timeout(patience);
    const response = await fetch(`http://127.0.0.1:${port}${address}`, { method, body, signal });
    const { value } = /** @type {any} */ (await response.json());
    if (!response.ok) throw new Error(value.message || value.error);
    return value;
  };
  try {
    await waitUntil(() => request('GET', '/status').catch(() => undefined));
    const browserOptions = { args: ['--automation', '--autoplay-policy=allow'] };
    const capabilities = { alwaysMatch: { 'webkitgtk:browserOptions': browserOptions } };
    const { sessionId } = await request('POST', '/session', { capabilities });
    const session = `/session/${sessionId}`;
    const close = async () => {
      await request('DELETE', session).catch(() => {});
      await stop();
    };
    return new WebDriver((command, parameters) => request('POST', `${session}/${command}`, parameters), close);
  } catch (error) {
    await stop();
    throw error;
  }
}

/**
 * Starts a virtual screen and a sound server. Without a screen, WebKit shows nothing, and without a sound server, its
 * clock runs too fast.
 */
export async function startDesktop() {
  const folder = makeTemporaryFolder('desktop');
  const socket = path.join(folder, 'sound');
  const screenFile = path.join(folder, 'screen');
  const env = { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder, PULSE_SERVER: `unix:${socket}` };
  const stopScreen = start(
    'sh',
    ['-c', `exec Xvfb -displayfd 3 -screen 0 1280x1024x24 3>${screenFile}`],
    process.env,
    'SIGTERM',
  );
  const modules = ['module-null-sink', `module-native-protocol-unix socket=${socket}`].flatMap((name) => ['-L', name]);
  const stopSound = start('pulseaudio', ['-n', '--exit-idle-time=-1', '--use-pid-file=no', ...modules], env);
  const close = () => Promise.all([stopScreen(), stopSound()]);
  const screen = await waitUntil(
    () => existsSync(socket) && existsSync(screenFile) && readFileSync(screenFile, 'utf8'),
  );
  return { env: { ...env, DISPLAY: `:${screen.trim()}` }, close };
}

/**
 * Starts a program. Returns a function that ends it, with everything it has started. The program can't use the desktop's
 * message bus: through that bus, WebKit starts services that go on after the browser and mount file systems.
 * @param {string} program @param {string[]} args @param {NodeJS.ProcessEnv} [env]
 * @param {NodeJS.Signals} [signal] Ends the program. After SIGTERM, Xvfb deletes its socket.
 */
function start(program, args, env = process.env, signal = 'SIGKILL') {
  const ownEnv = { ...env, DBUS_SESSION_BUS_ADDRESS: 'disabled:' };
  const child = spawn(program, args, { stdio: 'ignore', env: ownEnv, detached: true });
  const ended = new Promise((resolve) => child.on('error', resolve).on('exit', resolve));
  const kill = () => {
    try {
      if (child.pid) process.kill(-child.pid, signal);
    } catch {
      // Ignores the error: the program has already ended.
    }
  };
  // Runs before the listener that deletes the program's folder.
  process.prependListener('exit', kill);
  return async () => {
    kill();
    await ended;
    process.off('exit', kill);
  };
}

/** @template T @param {() => T | Promise<T>} read @returns {Promise<Exclude<Awaited<T>, false | undefined>>} */
async function waitUntil(read) {
  for (const end = Date.now() + patience; Date.now() < end; await wait(50)) {
    const value = await read();
    if (value) return /** @type {any} */ (value);
  }
  throw new Error("The browser or what it needs doesn't start.");
}

/** @returns {Promise<number>} */
function findFreePort() {
  return new Promise((resolve) => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = /** @type {import('node:net').AddressInfo} */ (server.address());
      server.close(() => resolve(port));
    });
  });
}
