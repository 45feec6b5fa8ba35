// What PowerShell's own commands take: the names of their parameters, and what each one is for.
import type { Given } from './call';
import { type Fields, known, union, type Value } from './value';

/** What the value of a parameter names: places that change, another folder, a variable, code that runs. */
export type Role = 'deletes' | 'writes' | 'variable' | 'runs';

/**
 * One parameter as a row tells it. Without a role its value changes nothing by itself; a switch
 * doesn't take the argument behind it as its value.
 */
interface ParameterRule {
  name: string;
  role?: Role;
  isSwitch?: true;
}

export interface Cmdlet {
  /** The first of its names. */
  name: string;
  /** Those that values without a name go to, in this order. */
  positions: ParameterRule[];
  /**
   * Whatever can be given by name: the rules of `positions` again, those that go by name alone,
   * and the usual switches. The common ones are kept apart.
   */
  parameters: ParameterRule[];
}

/** What every command takes beside its own parameters, with the short names. */
const COMMON =
  '- erroraction ea warningaction wa informationaction infa progressaction errorvariable:variable ev:variable warningvariable:variable wv:variable informationvariable iv outvariable:variable ov:variable outbuffer ob pipelinevariable:variable pv:variable ? verbose vb debug db whatif wi confirm cf';
/**
 * It has no marker of its own, so what stands before it in a row decides how these are taken.
 */
const ITEMS = 'filter include exclude credential encoding stream';
/**
 * It opens with `-`, so a parameter that has a place must stand before it in a row. In the row of
 * `out-file`, `path` comes after it and therefore goes by name alone.
 */
const WRITES = `- literalpath:writes pspath:writes lp:writes ${ITEMS}`;
/**
 * The same names without a role, for commands that leave their source as it is: `copy-item` only
 * reads its path, while `move-item` takes it away and so uses the row above.
 */
const READS = `- literalpath pspath lp ${ITEMS}`;
const DOWNLOADS =
  'uri - outfile:writes method headers body contenttype useragent websession sessionvariable timeoutsec proxy infile credential maximumredirection token authentication form ? usebasicparsing usedefaultcredentials resume skipcertificatecheck';

/** In order first those that have a place of their own, behind `-` those that go by name alone, behind `?` switches. */
const ROWS: Record<string, string> = {
  'remove-item ri rm del erase rd rmdir': `path:deletes - literalpath:deletes pspath:deletes lp:deletes ${ITEMS} ? recurse`,
  'set-item si': 'path value - literalpath pspath lp filter include exclude credential',
  'clear-content clc': `path:writes ${WRITES}`,
  'set-content sc add-content ac': `path:writes value ${WRITES} ? nonewline asbytestream`,
  'out-file': `filepath:writes encoding ${WRITES} path:writes inputobject width ? append noclobber nonewline`,
  'new-item ni mkdir md': `path - itemtype type name value target ${ITEMS}`,
  'new-temporaryfile': '?',
  'copy-item copy cpi cp': `path destination:writes ${READS} fromsession tosession ? recurse container`,
  'move-item mi move mv': `path:writes destination:writes ${WRITES}`,
  'rename-item ren rni': `path:writes newname ${WRITES}`,
  'tee-object tee':
    'filepath:writes - literalpath:writes path:writes variable:variable inputobject encoding ? append',
  'export-csv epcsv': `path:writes delimiter ${WRITES} inputobject usequotes quotefields ? append notypeinformation nti includetypeinformation useculture noclobber noheader`,
  'export-clixml': `path:writes ${WRITES} depth inputobject ? noclobber`,
  'start-transcript': 'path:writes - literalpath:writes outputdirectory:writes ? append noclobber',
  'compress-archive': 'path destinationpath:writes - literalpath compressionlevel ? update',
  'expand-archive': 'path destinationpath:writes - literalpath',
  'invoke-webrequest iwr invoke-restmethod irm': DOWNLOADS,
  'start-bitstransfer': 'source destination:writes - displayname description priority ? asynchronous',
  'set-location cd chdir sl': 'path - literalpath pspath lp stackname',
  'push-location pushd': 'path - literalpath pspath lp stackname',
  'pop-location popd': '- stackname',
  'get-location gl pwd': '- psdrive stackname ? stack',
  'get-date': 'date - format uformat year month day hour minute second',
  'get-random': 'maximum - minimum count inputobject',
  'start-process saps start':
    'filepath argumentlist - path args workingdirectory verb windowstyle redirectstandardinput rsi redirectstandardoutput:writes rso:writes redirectstandarderror:writes rse:writes credential environment ? nonewwindow nnw wait usenewenvironment loaduserprofile',
  'invoke-expression iex': 'command',
  'invoke-command icm':
    'scriptblock:runs - command:runs argumentlist args computername cn session credential inputobject',
  'start-job sajb start-threadjob': 'scriptblock:runs - argumentlist name workingdirectory inputobject',
  'measure-command': 'expression:runs - inputobject',
  'foreach-object foreach %':
    'process:runs - begin:runs end:runs parallel:runs throttlelimit inputobject membername',
  'where-object where ?':
    'filterscript:runs value - property inputobject ? eq ne gt ge lt le like notlike match notmatch contains notcontains in notin is isnot not',
  'set-variable set sv new-variable nv': 'name value - scope option description visibility',
  'clear-variable remove-variable rv': 'name:variable - scope',
  'read-host': 'prompt ? assecurestring',
  'set-alias sal new-alias nal': 'name value - scope option description',
  'join-path': 'path childpath additionalchildpath ? resolve',
  'split-path': 'path - literalpath ? leaf leafbase parent extension qualifier noqualifier resolve',
  'get-childitem gci ls dir': `path filter ${READS} depth attributes ? recurse s directory ad file af hidden name`,
  'get-item gi resolve-path rvpa convert-path cvpa': `path ${READS} ? relative`,
  'group-object group': 'property - culture ? ashashtable casesensitive noelement',
  'new-object': 'typename argumentlist - args property comobject ? strict',
  'set-itemproperty sp new-itemproperty': `path:writes name value - literalpath:writes propertytype type ${ITEMS}`,
  'remove-itemproperty rp': `path:deletes name - literalpath:deletes ${ITEMS}`,
  'get-filehash': 'path - literalpath pspath lp algorithm',
  'select-object select': 'property - excludeproperty expandproperty first last skip index ? unique',
  'sort-object sort': 'property - culture top bottom ? descending unique',
  'write-output echo write': 'inputobject ? noenumerate',
  'get-command gcm': 'name argumentlist - commandtype module type ? all',
  'format-volume clear-disk remove-partition clear-recyclebin clear-eventlog remove-eventlog remove-appxpackage remove-appxprovisionedpackage remove-windowspackage disable-windowsoptionalfeature uninstall-package remove-service remove-printer unregister-scheduledtask':
    'driveletter - number path filesystem newfilesystemlabel ? full removedata removeoem',
};

/**
 * `rulesOf` is hoisted and may be called above its place, but `COMMON` is a constant and has to be
 * defined before this line.
 */
const commonRules = rulesOf(COMMON).parameters;
/** Many commands have these among their own. */
const usualRules = rulesOf('? passthru force').parameters;

/**
 * Reads a row from left to right; a marker holds until the next one. `path:deletes -
 * literalpath:deletes ? recurse` gives one position, `path`, and three parameters, of which
 * `recurse` is a switch.
 */
function rulesOf(row: string): Pick<Cmdlet, 'positions' | 'parameters'> {
  const positions: ParameterRule[] = [];
  const parameters: ParameterRule[] = [];
  let kind = '';
  for (const word of row.split(' ')) {
    if (word === '-' || word === '?') {
      kind = word;
      continue;
    }
    const [name = '', role] = word.split(':');
    // The cast isn't checked: a misspelled role in a row would compile, and `bind` would then fail
    // on a list that doesn't exist.
    const rule: ParameterRule = { name, role: role as Role, ...(kind === '?' && { isSwitch: true }) };
    parameters.push(rule);
    // Both lists hold the same rule, so a value that comes by place gets the same name and role as
    // one that comes by name.
    if (!kind) positions.push(rule);
  }
  return { positions, parameters };
}

/**
 * All names of a row lead to one and the same object. `bind` relies on this when it compares
 * commands by identity.
 */
const CMDLETS = new Map(
  Object.entries(ROWS).flatMap(([names, row]) => {
    const { positions, parameters } = rulesOf(row);
    const all = names.split(' ');
    const cmdlet: Cmdlet = { name: all[0]!, positions, parameters: [...parameters, ...usualRules] };
    return all.map(name => [name, cmdlet] as const);
  }),
);

/**
 * The keys are in lower case, so the name has to be as well. Undefined for a command without a
 * row.
 */
export const cmdletOf = (name: string) => CMDLETS.get(name);

/** What a command is given, by the full names of its parameters. */
export interface Bound {
  /**
   * Short names keep keys of their own: what `-lp` is given stands under `lp`, not under
   * `literalpath`.
   */
  values: Map<string, Value>;
  /** What each role names. */
  roles: Record<Role, Value[]>;
}

/** Parameters may be shortened as long as no other of the command's own begins so; these go before the common ones. */
function ruleFor({ parameters }: Cmdlet, written: string): ParameterRule | undefined {
  const name = written.toLowerCase();
  // An exact name goes before all shortened ones: `-s` of `get-childitem` is its own switch,
  // though `stream` begins so too.
  const exact = [...parameters, ...commonRules].find(rule => rule.name === name);
  if (exact) return exact;
  const beginsSo = (rule: ParameterRule) => rule.name.startsWith(name);
  const own = parameters.filter(beginsSo);
  // For `remove-item`, `-p` may be `path`, `pspath` or `passthru`; the first with a role is taken,
  // `path`, so that the deletion is seen. Where none has a role the answer is undefined, and
  // `bind` uses the name as written.
  const meant = own.length > 0 ? own : commonRules.filter(beginsSo);
  // Several may be names of the same one; otherwise PowerShell refuses the command.
  return meant.length === 1 ? meant[0] : meant.find(({ role }) => role);
}

/** Whether a pattern of `$PSDefaultParameterValues` means the name. */
const isLike = (name: string, pattern: string) =>
  new RegExp(`^${pattern.replace(/[^\w*-]/g, '!').replace(/\*+/g, '.*')}$`).test(name);

/** Hands the arguments to the parameters as PowerShell does. The defaults are for those that get none. */
export function bind(cmdlet: Cmdlet, args: readonly Given[], defaults?: Fields): Bound {
  // Filled in three rounds: arguments with a name, then those without, then the defaults. Each
  // round looks at `received` to see what the earlier ones left free.
  const roles: Bound['roles'] = { deletes: [], writes: [], variable: [], runs: [] };
  const received = new Map<string, Value[]>();
  const give = ({ name, role }: ParameterRule, value: Value) => {
    const own = received.get(name) ?? [];
    received.set(name, own);
    own.push(value);
    // The value goes to both results: under its name for those who ask for one parameter, and
    // under its role for those who only ask what changes.
    if (role) roles[role].push(value);
  };
  // Held back until all named ones are known, because a name may take a place away: in `copy-item
  // -destination b a`, `a` is left for `path`.
  const unnamed: Value[] = [];
  for (let at = 0; at < args.length; at++) {
    const { parameter, value } = args[at]!;
    const rule = parameter ? ruleFor(cmdlet, parameter) : undefined;
    if (!parameter) unnamed.push(value!);
    else if (value) give(rule ?? { name: parameter.toLowerCase() }, value);
    else if (rule && !rule.isSwitch && args[at + 1]?.value && !args[at + 1]!.parameter) {
      // The value is used up here and doesn't count as unnamed. After `-recurse a` or an unknown
      // parameter, `a` stays unnamed and may still get a place with a role.
      at += 1;
      give(rule, args[at]!.value!);
    } else give(rule ?? { name: parameter.toLowerCase() }, known('true'));
  }
  // A literal path stands in for the path, whose place then falls away. In `copy-item -literalpath
  // a b`, `b` must become the destination; taken as `path` it would not count as written.
  const isLiteral = ['literalpath', 'pspath', 'lp'].some(name => received.has(name));
  const free = cmdlet.positions.filter(
    ({ name }) => !received.has(name) && !(isLiteral && /^(?:file)?path$/.test(name)),
  );
  // Takes the values beyond the last place, preferably in a role: with `remove-item a b` both
  // count as deleted, and with `set-content a b c`, `c` counts as written.
  const last = free.findLast(({ role }) => role) ?? free.at(-1);
  unnamed.forEach((value, at) => {
    const rule = free[at] ?? last;
    if (rule) give(rule, value);
  });
  // Comes last, so that a default neither replaces an argument nor takes a place from an unnamed
  // one. Keys are compared as they stand and must be in lower case.
  for (const [key, value] of defaults ?? []) {
    const [command = '', parameter = ''] = key.split(':');
    // The command may be any of its names or a pattern for the first one: `cp:destination` and
    // `copy*:dest*` both reach the destination of `copy-item`.
    if (cmdletOf(command) !== cmdlet && !isLike(cmdlet.name, command)) continue;
    const rule = cmdlet.parameters.find(({ name }) => !received.has(name) && isLike(name, parameter));
    if (rule) give(rule, value);
  }
  // Several values of one parameter are joined under its name, while `roles` keeps them one by
  // one.
  return { values: new Map([...received].map(([name, values]) => [name, union(values)])), roles };
}
