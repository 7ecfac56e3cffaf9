import { once } from "node:events";
import { connect, type Socket } from "node:net";
import type { Proxy } from "./proxies.ts";

/** Gives the next bytes, and no more of them: what follows is for whoever uses the tunnel. */
type Take = (length: number) => Promise<Buffer>;

const version = 5;
const methods = { open: 0, login: 2 };
/** By the kind of address: of the old form, by name, of the new form. */
const addressLengths: Record<number, (take: Take) => Promise<number>> = {
  1: async () => 4,
  3: async (take) => (await take(1)).readUInt8(),
  4: async () => 16,
};

const refused = (what: string) => new Error(`The SOCKS proxy ${what}.`);

/** Opens a way through a SOCKS proxy, which looks up the target's name itself. */
export async function openSocksTunnel(
  { host: proxyHost, port: proxyPort, credentials }: Proxy,
  host: string,
  port: number,
  signal: AbortSignal,
): Promise<Socket> {
  const socket = connect(proxyPort, proxyHost.replace(/^\[|\]$/g, ""));
  const giveUp = () => socket.destroy(new Error("The connection was given up."));
  const end = () => socket.destroy(refused("ended the connection"));
  signal.addEventListener("abort", giveUp);
  socket.once("end", end);
  const failure = new Promise<never>((_resolve, reject) => void socket.once("error", reject));
  failure.catch(() => {});
  const take: Take = async (length) => {
    const bytes: Buffer[] = [];
    while (bytes.length < length) {
      const byte = socket.read(1) as Buffer | null;
      if (byte) bytes.push(byte);
      else await Promise.race([once(socket, "readable"), failure]);
    }
    return Buffer.concat(bytes);
  };
  try {
    await Promise.race([once(socket, "connect"), failure]);
    await choosePlace(socket, take, { host, port, credentials });
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  } finally {
    signal.removeEventListener("abort", giveUp);
    socket.off("end", end);
  }
}

async function choosePlace(
  socket: Socket,
  take: Take,
  { host, port, credentials }: Pick<Proxy, "host" | "port" | "credentials">,
): Promise<void> {
  const offered = credentials === undefined ? [methods.open] : [methods.open, methods.login];
  socket.write(Buffer.from([version, offered.length, ...offered]));
  const [spoken, method = -1] = await take(2);
  if (spoken !== version) throw refused("speaks another language");
  if (!offered.includes(method)) throw refused("wants another kind of login");
  if (method === methods.login) {
    const [user = "", ...password] = (credentials ?? "").split(":");
    socket.write(Buffer.concat([Buffer.from([1]), short(user), short(password.join(":"))]));
    if ((await take(2)).readUInt8(1) !== 0) throw refused("refused the login");
  }
  const place = [short(host), Buffer.from([port >> 8, port & 0xff])];
  socket.write(Buffer.concat([Buffer.from([version, 1, 0, 3]), ...place]));
  const [, status = 0, , kind = 0] = await take(4);
  if (status !== 0) throw refused(`could not reach ${host} (${status})`);
  const addressLength = await addressLengths[kind]?.(take);
  if (addressLength === undefined) throw refused("gave an answer that makes no sense");
  await take(addressLength + 2);
}

/** A text behind its length. */
function short(text: string): Buffer {
  const bytes = Buffer.from(text);
  if (bytes.length > 255) throw refused("takes no text as long as that");
  return Buffer.concat([Buffer.from([bytes.length]), bytes]);
}
