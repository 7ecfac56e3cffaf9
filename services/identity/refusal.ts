/** A request that the service can't grant. The sentence goes to whoever made it. */
export class Refusal extends Error {
  override name = "Refusal";
}
