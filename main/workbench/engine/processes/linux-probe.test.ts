import { spawn } from "node:child_process";
import { createServer, type Socket } from "node:net";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { linuxProbe } from "./linux-probe.ts";

/** Connects, and lets a child with the same environment do the same. */
const program = `
const { connect } = require("node:net");
const { spawn } = require("node:child_process");
connect(process.env.PORT, "127.0.0.1").on("connect", () => {
  const [word] = process.argv.slice(1);
  if (!word) spawn(process.execPath, ["-e", process.env.PROGRAM, "child"], { stdio: "ignore" });
});
`;

test.runIf(process.platform === "linux")(
  "a connection belongs to the process that has made it, and not to its child or to a later process",
  async () => {
    const connections: Socket[] = [];
    const server = createServer((socket) => connections.push(socket)).listen(0, "127.0.0.1");
    await once(server, "listening");
    const { port } = server.address() as { port: number };
    const env = { PORT: String(port), PROGRAM: program };
    const engine = spawn(process.execPath, ["-e", program], { env, detached: true });
    onTestFinished(() => {
      process.kill(-(engine.pid ?? 0), "SIGKILL");
      server.close();
    });
    await expect.poll(() => connections.length, { timeout: 10_000 }).toBe(2);

    const pid = engine.pid ?? 0;
    const owner = { pid, identity: await linuxProbe.identity(pid), alive: () => true };
    const { signal } = new AbortController();
    const owns = (who: typeof owner) =>
      Promise.all(
        connections.map(({ remotePort: remote = 0, localPort: local = 0 }) =>
          linuxProbe.ownsConnection({ remote, local }, who, signal),
        ),
      );
    expect(await owns(owner)).toEqual([true, false]);
    expect(await owns({ ...owner, identity: "1|1:1" })).toEqual([false, false]);
    expect(await owns({ ...owner, alive: () => false })).toEqual([false, false]);
    expect(await linuxProbe.runs(pid, process.execPath)).toBe(true);
    expect(await linuxProbe.runs(pid, "/bin/sh")).toBe(false);
    expect(await linuxProbe.listeningPorts?.(process.pid)).toContain(port);
    const worker = linuxProbe.sessionWorker(owner, process.execPath);
    await expect(worker).rejects.toThrow("a unique ACP session worker");
  },
);
