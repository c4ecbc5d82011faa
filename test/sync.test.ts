import { expect, test } from "vitest";
import { redate } from "../web/js/lib/redate";
import { docText, readDoc } from "../web/js/lib/syncdoc";
import { lacksShared } from "../web/js/lib/syncshared";
import { DAY, MINUTE } from "../web/js/lib/units";
import { Device, type File, nextDay } from "./sync/device";
import { Pc } from "./sync/pc";
import { Shared } from "./sync/shared";
import { Tv } from "./sync/tv";
import { Diary, type Dice, dice, judge, PROVIDERS, plain } from "./sync/world";

/*
 * Households of televisions, PCs and phones with one account, each device with its own subscriptions in its own order.
 * People use them at random while runs fail or cross each other, subscriptions come and go, clocks are wrong by years
 * and devices lose their power. In the end all show the same, no last gesture was undone, and nobody writes any more.
 *
 * `SYNC_RUNS=5000 npx vitest run test/sync.test.ts` looks at more of them.
 */

const RUNS = Number(process.env["SYNC_RUNS"]) || 40;
const PATIENCE = 120_000 + RUNS * 100;
const START = Date.UTC(2026, 0, 1);

/** How far clocks are ahead. */
const WRONG = [-DAY, 3 * DAY, 60 * DAY, 200 * DAY, 3650 * DAY];

type Clocks = "right" | "wrong";

/** Lets `turn` be taken until nobody has anything new to say. */
async function untilQuiet(turn: () => boolean | Promise<boolean>): Promise<void> {
  for (let rounds = 0; await turn(); rounds++) if (rounds > 12) throw new Error("they write for ever");
}

class Household {
  file: File = { text: "", known: new Set() };
  readonly devices: Device[];
  private readonly d: Dice;
  private readonly diary = new Diary();
  private now = START;

  constructor(
    seed: number,
    private readonly clocks: Clocks,
  ) {
    const d = dice(seed);
    this.d = d;
    this.devices = Array.from({ length: 2 + d.below(4) }, (_, i) => {
      const face = i && d.chance(0.5) ? new Tv(d, this.some()) : new Pc(d, this.some());
      return new Device(face, this.skew());
    });
  }

  private some = () => this.d.shuffled(PROVIDERS).slice(0, 1 + this.d.below(3));
  private skew = () => (this.clocks === "wrong" ? this.d.pick([0, 0, -50 * 365 * DAY, ...WRONG]) : 0);

  /** People do things, and devices talk when they can, or not yet. */
  live(steps: number, alone = false): void {
    const { d } = this;
    for (let i = 0; i < steps; i++) {
      this.now += MINUTE * (1 + d.below(20));
      const device = d.pick(this.devices);
      const does = alone ? 0 : d.below(4);
      if (does < 2) device.act(this.now, this.diary);
      else if (does === 2) device.begin(this.file, this.now);
      else this.file = device.end(this.now, d.chance(0.9)) ?? this.file;
      if (d.chance(0.05)) device.restart();
      else if (d.chance(0.9)) device.save();
      // Only who shares keeps the keys of what a subscription had.
      if (device.joined && d.chance(0.03)) device.bring(this.some(), this.now);
      if (d.chance(0.02)) device.skew = this.skew();
      if (d.chance(0.02)) nextDay();
    }
  }

  /** Everybody is at home and online, with all subscriptions, until there is nothing more to say. */
  async rest(): Promise<void> {
    for (const device of this.devices) device.bring(this.d.shuffled(PROVIDERS), this.now);
    await untilQuiet(() => {
      let news = false;
      for (const device of this.d.shuffled(this.devices)) {
        this.now += MINUTE;
        device.begin(this.file, this.now);
        const next = device.end(this.now, true);
        device.save();
        news ||= !!next;
        this.file = next ?? this.file;
      }
      return news;
    });
  }

  /** After so long a time nobody remembers what was removed before, and nobody may miss it. */
  async holiday(): Promise<void> {
    await this.rest();
    this.now += 200 * DAY;
    // Devices tell every few hours that they are there.
    this.file = { ...this.file, text: this.file.text.replace(/"at":\d+/, `"at":${this.now}`) };
    await this.rest();
  }

  /** Writes an older text of the account's document back. */
  restore(text: string): void {
    const [copy, present] = [readDoc(text).accepted!, readDoc(this.file.text).accepted];
    this.file = { ...this.file, text: docText(redate(copy, present, this.now)) };
  }

  judge(): void {
    const known = new Set(this.devices.flatMap((device) => [...device.known]));
    judge(
      this.devices.map((device) => device.face),
      this.diary.wishes(known, this.clocks),
    );
  }
}

async function profiles(seed: number, clocks: Clocks): Promise<void> {
  const home = new Household(seed, clocks);
  home.live(25, true);
  home.live(75);
  if (seed % 3 === 0) await home.holiday();
  home.live(75);
  await home.rest();
  home.judge();
}

/** The same for what belongs to the account as a whole, where a run waits for sources to load. */
async function account(seed: number, clocks: Clocks): Promise<void> {
  const d = dice(seed);
  const diary = new Diary();
  let file: File = { text: "{}", known: new Set() };
  let now = START;
  let calm = false;

  interface Home {
    device: Shared;
    known: Set<number>;
    stored: File;
    busy?: boolean;
  }
  const save = (home: Home) => {
    home.stored = { text: home.device.save(), known: new Set(home.known) };
  };
  const act = (home: Home) => {
    now += MINUTE;
    home.known.add(diary.note(home.device.act(), home.known));
  };
  const homes = Array.from({ length: 2 + d.below(3) }, (): Home => {
    const skew = clocks === "wrong" ? d.pick([0, ...WRONG]) : 0;
    const loading = () => {
      // What is done meanwhile has the date of the next run: with right clocks it may not be the last.
      if (clocks === "wrong" && !calm && d.chance(0.3)) act(home);
      if (d.chance(0.5)) save(home);
    };
    const home = {
      device: new Shared(
        d,
        () => now + skew,
        () => now,
        loading,
      ),
      known: new Set<number>(),
      stored: file,
    };
    save(home);
    return home;
  });

  async function run(home: Home, online = true): Promise<boolean> {
    if (home.busy) return false;
    home.busy = true;
    const { device, known } = home;
    const local = await device.stamp();
    // Dated gestures are kept before they are told: after a new start they would get another date.
    save(home);
    const read = file;
    if (!calm && d.chance(0.2)) await run(d.pick(homes), online);
    const remote = JSON.parse(read.text);
    const before = [...known];
    const { merged } = await device.apply(local, remote);
    for (const n of read.known) known.add(n);
    home.busy = false;
    now += MINUTE;
    if (!online || !lacksShared(remote, merged, now)) return false;
    file = { text: JSON.stringify(merged), known: new Set([...before, ...read.known]) };
    return true;
  }

  // What stood on a device before it joined is nobody's gesture.
  for (const home of homes) {
    await home.device.stamp();
    save(home);
  }
  for (let i = 0; i < 100; i++) {
    const home = d.pick(homes);
    now += MINUTE * d.below(20);
    if (d.chance(0.5)) {
      act(home);
      await home.device.stamp();
    } else {
      await run(home, d.chance(0.9));
      if (d.chance(0.1)) {
        // It was switched off while a source was being loaded.
        home.device.load(home.stored.text);
        home.known = new Set(home.stored.known);
      }
    }
    save(home);
  }
  calm = true;
  await untilQuiet(async () => {
    let news = false;
    for (const home of homes) news = (await run(home)) || news;
    return news;
  });
  const known = new Set(homes.flatMap((home) => [...home.known]));
  judge(
    homes.map((home) => home.device),
    diary.wishes(known, clocks),
  );
}

/**
 * What a restored version brings back. Resume points and history only grow, a child's profile stays one, and names and
 * lists of hidden items show where those don't lie in the trash.
 */
function returning(all: Record<string, string>): Record<string, string> {
  const shown = Object.fromEntries(Object.entries(all).map(([key, value]) => [plain(key), value]));
  const hidden = Object.keys(shown).flatMap((key) => / hide (.*)/.exec(key)?.[1] ?? []);
  const counts = (key: string) =>
    !/ (pos|hist) | last$|^kids /.test(key) &&
    !(/^ren | in /.test(key) && hidden.some((item) => key.endsWith(` ${item}`)));
  return Object.fromEntries(Object.entries(shown).filter(([key, value]) => value && counts(key)));
}

test(
  "a restored version of the account holds on every device",
  async () => {
    for (let seed = 1; seed <= RUNS; seed++) {
      const home = new Household(seed, seed % 2 ? "right" : "wrong");
      home.live(60);
      await home.rest();
      const before = home.devices.map(({ face }) => returning(face.shown()));
      const { text } = home.file;
      home.live(60);
      await home.rest();
      home.restore(text);
      await home.rest();
      for (const [i, { face }] of home.devices.entries())
        expect(returning(face.shown()), `household ${seed}, device ${i}`).toEqual(before[i]);
    }
  },
  PATIENCE,
);

test.each([
  ["of a profile", "right", profiles],
  ["of a profile", "wrong", profiles],
  ["for the whole account", "right", account],
  ["for the whole account", "wrong", account],
] as const)(
  "no gesture %s is lost or undone by another device, with clocks that are %s",
  async (_, clocks, household) => {
    const failed: string[] = [];
    for (let seed = 1; seed <= RUNS; seed++)
      await household(seed, clocks).catch((e: Error) => failed.push(`household ${seed}: ${e.message}`));
    expect(failed).toEqual([]);
  },
  PATIENCE,
);
