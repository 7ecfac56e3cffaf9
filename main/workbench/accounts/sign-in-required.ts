import { UserError } from "@zundra/protocol/user-error";

/** Nobody is signed in, or what should prove it proves nothing. */
export class SignInRequiredError extends UserError {
  override name = "SignInRequiredError";

  constructor(options?: ErrorOptions) {
    super("error.enterKey", {}, options);
  }
}
