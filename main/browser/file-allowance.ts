/** What one click may bring, such as all pictures of an album. */
const afterUse = 10;

/** How many files a page may save. One that saves by itself, without its user, has one. */
export class FileAllowance {
  #left = 1;

  /** The user has gone to another address. */
  opened(): void {
    this.#left = Math.max(this.#left, 1);
  }

  /** The user's hand was on the page. */
  used(): void {
    this.#left = afterUse;
  }

  take(): boolean {
    this.#left -= 1;
    return this.#left >= 0;
  }
}
