/** Nobody is signed in, or what should prove it proves nothing. */
export class SignInRequiredError extends Error {
  override name = "SignInRequiredError";

  constructor(options?: ErrorOptions) {
    super("Sign in to Zundra before continuing.", options);
  }
}
