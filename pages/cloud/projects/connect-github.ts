import { parseAddress } from "@zundra/protocol/addresses";
import { settings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import { forUser } from "@zundra/protocol/user-error";
import type { GitHubRepository } from "../../workspace/store/projects/cloud-projects.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

const path = "/v1/workspace/github";
/** In milliseconds. */
const pause = 1000;
const mostQuestions = 180;

const statusSchema = z.object({ connected: z.boolean() });
const authorizationSchema = z.object({ url: z.string() });
const answerSchema = z.object({
  repositories: z.array(z.object({ url: z.string(), name: z.string(), private: z.boolean() })),
  installUrl: z.string(),
});

/**
 * Lets the user say in the browser which repositories the account may see. A newer attempt ends this one, which then
 * gives none.
 */
export function githubConnection({
  host,
  account,
  onAccount,
  onDispose,
}: FacadeContext): () => Promise<GitHubRepository[]> {
  let connecting: AbortController | undefined;
  const end = () => connecting?.abort();
  onAccount((from) => from.onEnd(end));
  onDispose(end);

  return async () => {
    const from = account();
    end();
    const own = new AbortController();
    connecting = own;
    try {
      return await connect(from, own.signal, async (given) => {
        const address = parseAddress(given);
        if (address?.origin !== settings.web.repositoriesOrigin) {
          throw new Error("Invalid GitHub address");
        }
        await host.app?.openExternal?.(address.href);
      });
    } catch (error) {
      if (own.signal.aborted) return [];
      throw error;
    } finally {
      if (connecting === own) connecting = undefined;
    }
  };
}

async function connect(
  { client }: CloudAccount,
  signal: AbortSignal,
  open: (address: string) => Promise<void>,
): Promise<GitHubRepository[]> {
  const isConnected = async () => {
    const { connected } = readAnswer(statusSchema, await client.request(`${path}/status`));
    return connected || undefined;
  };
  const repositories = async () =>
    readAnswer(answerSchema, await client.request(`${path}/repositories`));

  if (!(await isConnected())) {
    const { url } = readAnswer(
      authorizationSchema,
      await client.request(`${path}/authorize`, "POST"),
    );
    signal.throwIfAborted();
    await open(url);
    if (!(await askAgain(isConnected, signal))) return [];
  }
  const first = await repositories();
  signal.throwIfAborted();
  if (first.repositories.length > 0) return first.repositories;
  await open(first.installUrl);
  const chosen = await askAgain(async () => {
    const answer = await repositories();
    return answer.repositories.length > 0 ? answer.repositories : undefined;
  }, signal);
  if (chosen) return chosen;
  throw forUser("Choose at least one repository in GitHub, then try connecting again.");
}

/** Until there is an answer, or the user has had their time. */
async function askAgain<Found>(
  ask: () => Promise<Found | undefined>,
  signal: AbortSignal,
): Promise<Found | undefined> {
  for (let question = 0; question < mostQuestions; question += 1) {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, pause);
      signal.addEventListener("abort", () => (clearTimeout(timer), resolve()), { once: true });
    });
    signal.throwIfAborted();
    const found = await ask();
    signal.throwIfAborted();
    if (found !== undefined) return found;
  }
  return undefined;
}
