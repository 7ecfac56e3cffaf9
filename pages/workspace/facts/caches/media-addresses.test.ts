import { expect, test } from "vitest";
import { MediaAddresses } from "./media-addresses.ts";

/** Loads files of as many bytes as their key has letters. */
function makeAddresses() {
  const clock = { now: 0 };
  const revoked: string[] = [];
  const addresses = new MediaAddresses({
    limit: 2,
    budget: 5,
    lifetime: 10,
    now: () => clock.now,
    revoke: (address) => revoked.push(address),
  });
  let loads = 0;
  const hold = (key: string) =>
    addresses.hold(key, async () => ({ address: `${key}#${(loads += 1)}`, size: key.length }));
  return { addresses, clock, revoked, hold };
}

test("a film that two places show is loaded once, and stays until both have let it go", async () => {
  const { addresses, revoked, hold } = makeAddresses();
  const [one, other] = [hold("longest"), hold("longest")];
  expect(await one.media).toBe(await other.media);
  one.release();
  one.release();
  expect(revoked).toEqual([]);
  expect(addresses.peek("longest")?.address).toBe("longest#1");
  other.release();
  await Promise.resolve();
  expect(revoked).toEqual(["longest#1"]);
  expect(addresses.peek("longest")).toBeUndefined();
});

test("what nobody shows is kept for a while, as far as there is room", async () => {
  const { clock, revoked, hold } = makeAddresses();
  for (const key of ["a", "b", "c"]) {
    const held = hold(key);
    await held.media;
    held.release();
    await Promise.resolve();
  }
  expect(revoked).toEqual(["a#1"]);
  expect((await hold("b").media).address).toBe("b#2");
  clock.now = 10;
  expect((await hold("c").media).address).toBe("c#4");
  expect(revoked).toEqual(["a#1", "c#3"]);
});

test("a film that the next view shows stays, however large the one before was", async () => {
  const { addresses, revoked, hold } = makeAddresses();
  const [small, large] = [hold("four"), hold("longest")];
  await Promise.all([small.media, large.media]);
  small.release();
  await Promise.resolve();
  expect(addresses.peek("four")?.address).toBe("four#1");
  large.release();
  hold("four");
  await Promise.resolve();
  expect(revoked).toEqual(["longest#2"]);
});

test("whatever ends while it is loading or shown is revoked after all, and a failure is tried again", async () => {
  const { addresses, revoked, hold } = makeAddresses();
  const [left, shown] = [hold("a"), hold("b")];
  left.release();
  addresses.clear();
  await Promise.all([left.media, shown.media]);
  expect(revoked).toEqual(["a#1"]);
  shown.release();
  await Promise.resolve();
  expect(revoked).toEqual(["a#1", "b#2"]);

  const failed = addresses.hold("c", () => Promise.reject(new Error("gone")));
  await expect(failed.media).rejects.toThrow("gone");
  failed.release();
  expect((await hold("c").media).address).toBe("c#3");
});
