import type { Gsync } from "../web/js/types/host";

type Listener = (data: { ok: boolean }) => void;

interface Copy {
  id: string;
  createdTime: string;
  size: number;
  text: string;
}

/** A Google account as a television's host offers it, in memory: several televisions of a test can share one. */
export class Account {
  email = "home@example.org";
  signedIn = true;
  /** The account's document; null before there is one. */
  text: string | null = null;
  reads = 0;
  writes = 0;
  /** How many of the next writes are refused. */
  refuses = 0;
  /** Why the account can't be reached. */
  down = "";
  /** Older versions of the document, and backups of televisions, the newest first. */
  readonly copies: Copy[] = [];
  readonly boxes: Copy[] = [];
  private readonly listeners: Listener[] = [];

  private keep(list: Copy[], text: string): boolean {
    list.unshift({
      id: `${list === this.boxes ? "box" : "copy"}${list.length}`,
      createdTime: new Date().toISOString(),
      size: text.length,
      text,
    });
    return true;
  }

  /** Somebody signed in or out. */
  tell(ok: boolean): void {
    for (const f of this.listeners) f({ ok });
  }

  readonly host = {
    status: async () => ({ signedIn: this.signedIn, email: this.email, configured: true }),
    get: async () => {
      if (this.down) throw new Error(this.down);
      this.reads++;
      return this.text;
    },
    put: async (text) => {
      if (this.refuses) {
        this.refuses--;
        return false;
      }
      this.writes++;
      this.text = text;
      return true;
    },
    bkPut: async (text) => this.keep(this.copies, text),
    bkList: async () => this.copies.map(({ text: _, ...copy }) => copy),
    bkGet: async (id) => [...this.copies, ...this.boxes].find((c) => c.id === id)?.text ?? null,
    boxPut: async (text) => this.keep(this.boxes, text),
    boxList: async () => this.boxes.map(({ text: _, ...copy }) => copy),
    onAuth: (f) => void this.listeners.push(f),
  } satisfies Gsync;
}
