import { homedir } from "node:os";
import * as z from "zod";
import { toolSearchPath } from "./tool-search-path.ts";

/** What the program is told by whoever starts it. */
export interface ProgramEnvironment {
  /** The one cloud service to use. */
  cloudUrl: string | undefined;
  /** A Gemini key that pays for whoever is signed in. */
  serverKey: string | null;
  /** Serves the pages while they are worked on. */
  rendererUrl: string | undefined;
  /** Runs under test: the system is left as it is. */
  certification: boolean;
  /** Doubles of outside services, for a program under test alone. */
  testAddresses: TestAddresses;
  priceMultiplier: number;
}

/** Where a service answers in the place of the real one. */
export interface TestAddresses {
  gemini?: string | undefined;
  anthropic?: string | undefined;
  openai?: string | undefined;
  /** Google's sign-in, and the user's documents, mail and calendar there. */
  google?: string | undefined;
  /** An executable in the place of our own engine. */
  engine?: string | undefined;
  /** An executable that plays the desktop, also on a system where agents can't use it. */
  desktop?: string | undefined;
  /** The store of the cloud's files. No resolver knows its name, and nobody trusts its certificate. */
  blobs?: { port: number; certificate: string } | undefined;
  /** Serves newer pages, signed by the other half of `key`. */
  releases?: { origin: string; key: string } | undefined;
  /** Programs under test run side by side, and beside the user's own. */
  gatewayPorts?: { claude: number; codex: number };
}

const releasesSchema = z.object({ origin: z.string(), key: z.string() });
const blobsSchema = z.object({ port: z.number(), certificate: z.string() });

/** Reads the environment once, and makes it fit for the programs that will inherit it. */
export function takeEnvironment(programFolder: string, env = process.env): ProgramEnvironment {
  env.PATH = toolSearchPath({ path: env.PATH ?? "", home: homedir(), programFolder });
  const certification = env.ZUNDRA_CERTIFICATION === "1";
  return {
    cloudUrl: env.ZUNDRA_CLOUD_URL || undefined,
    serverKey: env.ZUNDRA_SERVER_API_KEY || env.GEMINI_API_KEY || null,
    rendererUrl: env.ZUNDRA_RENDERER_URL || undefined,
    certification,
    testAddresses: testAddresses(env),
    priceMultiplier: Number(env.ZUNDRA_PRICE_MULTIPLIER) || 1,
  };
}

function testAddresses(env: NodeJS.ProcessEnv): TestAddresses {
  if (env.ZUNDRA_CERTIFICATION !== "1") return {};
  return {
    gemini: env.ZUNDRA_TEST_GEMINI_URL,
    anthropic: env.ZUNDRA_TEST_ANTHROPIC_URL,
    openai: env.ZUNDRA_TEST_OPENAI_URL,
    google: env.ZUNDRA_TEST_GOOGLE_URL,
    engine: env.ZUNDRA_TEST_ENGINE,
    desktop: env.ZUNDRA_TEST_DESKTOP,
    blobs: env.ZUNDRA_TEST_BLOBS ? blobsSchema.parse(JSON.parse(env.ZUNDRA_TEST_BLOBS)) : undefined,
    releases: env.ZUNDRA_TEST_RELEASES
      ? releasesSchema.parse(JSON.parse(env.ZUNDRA_TEST_RELEASES))
      : undefined,
    gatewayPorts: { claude: 0, codex: 0 },
  };
}
