/** What keeps the program from starting until its user has done something. The message tells him what. */
export class StartProblem extends Error {
  override name = "StartProblem";
}
