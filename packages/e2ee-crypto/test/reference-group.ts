// A second, independent view of an MLS group: it builds a tree, a welcome and a message straight from the
// formulas of RFC 9420 and shares no code with the library or the core, HPKE aside (which has a published
// example of its own). Groups are small, so it favours the RFC's wording over speed.
import { createCipheriv, createHash, createHmac, createPrivateKey, randomBytes, sign } from 'node:crypto';
import type { PublicKey } from 'ts-mls/crypto/hpke.js';
import { nodePrimitives } from '../src/primitives-node';
import { createSuite } from '../src/suite';

const { hpke } = createSuite(nodePrimitives);
const EMPTY = Buffer.alloc(0);

const u8 = (value: number) => Buffer.from([value]);
const u16 = (value: number) => Buffer.from([value >> 8, value & 0xff]);
const u32 = (value: number) => Buffer.concat([u16(value >>> 16), u16(value & 0xffff)]);
/**
 * The upper half is written as zero, so a value has to stay below 2 ** 32.
 */
const u64 = (value: number) => Buffer.concat([u32(0), u32(value)]);
const join = (...parts: Uint8Array[]) => Buffer.concat(parts);
const text = (value: string) => Buffer.from(value, 'utf8');

/**
 * Puts the joined parts behind their byte length, which takes one, two or four bytes; the top two
 * bits of the first byte (00, 01 or 10) tell a reader which. 200 bytes are too many for the short
 * form and get 0x4000 | 200, the prefix 0x40c8. Without parts the result is a single zero byte.
 */
function vec(...parts: Uint8Array[]): Buffer {
  const content = join(...parts);
  const { length } = content;
  if (length < 64) return join(u8(length), content);
  if (length < 16384) return join(u16(0x4000 | length), content);
  return join(u32(0x80000000 + length), content);
}

const hash = (data: Uint8Array) => createHash('sha256').update(data).digest();
const hmac = (key: Uint8Array, data: Uint8Array) => createHmac('sha256', key).update(data).digest();

/** Everything expanded here fits into one block of HKDF. */
function expandWithLabel(secret: Uint8Array, label: string, context: Uint8Array, length: number): Buffer {
  // The wanted length is part of the input, so 16 bytes are not simply the first half of what a
  // call for 32 bytes gives.
  const info = join(u16(length), vec(text(`MLS 1.0 ${label}`)), vec(context));
  // The first HKDF block is an HMAC over the input and the counter byte 1. It has 32 bytes, so a
  // greater length would come back short without an error.
  return hmac(secret, join(info, u8(1))).subarray(0, length);
}
const deriveSecret = (secret: Uint8Array, label: string) => expandWithLabel(secret, label, EMPTY, 32);

function signWithLabel(seed: Uint8Array, label: string, content: Uint8Array): Buffer {
  const d = Buffer.from(seed).toString('base64url');
  const key = createPrivateKey({ key: { kty: 'OKP', crv: 'Ed25519', d, x: '' }, format: 'jwk' });
  return sign(null, join(vec(text(`MLS 1.0 ${label}`)), vec(content)), key);
}

function seal(key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, plaintext: Uint8Array): Buffer {
  const cipher = createCipheriv('aes-128-gcm', key, nonce).setAAD(aad);
  // Arguments are evaluated from left to right, and the order matters: the tag can be read only
  // after final() has run.
  return join(cipher.update(plaintext), cipher.final(), cipher.getAuthTag());
}

interface Leaf {
  encoded: Buffer;
  key: Buffer;
}
interface Parent {
  key: Buffer;
  parentHash: Buffer;
  unmerged: number[];
}

/**
 * Counts the one bits at the low end of a node's number, which is its height above the leaves. For
 * node 3 (011) the lowest zero bit is worth 4, so the level is 2; for node 5 (101) it is worth 2,
 * so the level is 1. Even numbers are leaves at level 0.
 */
const level = (node: number) => Math.log2((~node & (node + 1)) >>> 0);
/**
 * Both steps are for parents only, since a leaf would give a fraction. The children of node 3 are
 * 3 - 2 = 1 and 3 + 2 = 5.
 */
const leftOf = (node: number) => node - 2 ** (level(node) - 1);
const rightOf = (node: number) => node + 2 ** (level(node) - 1);

/** A key package as another member sees it. */
function readKeyPackage(message: string) {
  const bytes = Buffer.from(message, 'base64');
  // Past four bytes of message header and the key package's own version and cipher suite.
  let at = 8;
  // Reads a length prefix as vec writes it and moves behind the content. Only the one-byte and
  // two-byte forms are handled, so each field must be shorter than 16384 bytes.
  const take = () => {
    const long = bytes[at]! >> 6;
    const length = long === 0 ? bytes[at]! : bytes.readUInt16BE(at) & 0x3fff;
    at += long === 0 ? 1 : 2;
    at += length;
    return bytes.subarray(at - length, at);
  };
  const initKey = take();
  // The leaf is cut out as raw bytes, from its encryption key to its signature, so that the device
  // finds in the tree exactly what it signed.
  const start = at;
  const key = take();
  take(); // signature key
  at += 2; // credential type
  for (let field = 0; field < 6; field++) take(); // identity and capabilities
  at += 1 + 16; // source and lifetime
  take(); // extensions
  take(); // signature
  // The hash covers the key package without the message header in front of it. The welcome carries
  // it so that the device can find the entry meant for it.
  const reference = hash(join(vec(text('MLS 1.0 KeyPackage Reference')), vec(bytes.subarray(4))));
  return { initKey, reference, leaf: { key, encoded: bytes.subarray(start, at) } };
}

/**
 * Leaf i stands at node 2 * i, odd nodes are parents, and a node absent from its map is blank.
 * Epoch number, transcript and joiner secret stay fixed, but the epoch's secrets also depend on
 * the tree hash. A message therefore fits a welcome only if the tree has not changed between the
 * two calls.
 */
export class ReferenceGroup {
  readonly leaves = new Map<number, Leaf>();
  readonly parents = new Map<number, Parent>();
  private readonly seeds = new Map<number, Buffer>();
  private readonly groupId = text('reference');
  private readonly epoch = 9;
  private readonly transcript = randomBytes(32);
  private readonly joinerSecret = randomBytes(32);
  /** Secrets of the last path, by node. */
  readonly pathSecrets = new Map<number, Buffer>();
  private readonly root: number;

  /** `places` is a power of two. */
  constructor(private readonly places = 8) {
    this.root = places - 1;
  }

  /** From the leaf's parent up to the root. */
  private directPath(leaf: number): number[] {
    const path: number[] = [];
    // Walks down from the root and puts each node in front, which turns the order round. For leaf
    // 2 of 8 places (node 4) it visits 7, 3 and 5 and returns [5, 3, 7].
    for (let node = this.root; node !== leaf * 2; node = leaf * 2 < node ? leftOf(node) : rightOf(node))
      path.unshift(node);
    return path;
  }

  private async keyOf(secret: Buffer): Promise<Buffer> {
    const { publicKey } = await hpke.deriveKeyPair(deriveSecret(secret, 'node'));
    return Buffer.from(publicKey as unknown as Uint8Array);
  }

  private leaf(index: number, key: Buffer, parentHash?: Buffer): Leaf {
    const seed = this.seeds.get(index) ?? randomBytes(32);
    this.seeds.set(index, seed);
    // A parent hash marks a leaf that came with a commit (source 3); without one it is a key
    // package leaf (source 1), which carries a lifetime instead.
    const source = parentHash ? join(u8(3), vec(parentHash)) : join(u8(1), u64(0), u64(0xffffffff));
    const content = join(
      vec(key),
      vec(nodePrimitives.ed25519PublicKey(seed)),
      join(u16(1), vec(text(`reference-${index}`))),
      join(vec(u16(1)), vec(u16(1)), vec(), vec(), vec(u16(1))),
      source,
      vec(),
    );
    // The signature of a committed leaf also covers the group and the leaf's place in it. A key
    // package is signed before either is known.
    const place = parentHash ? join(vec(this.groupId), u32(index)) : EMPTY;
    return { key, encoded: join(content, vec(signWithLabel(seed, 'LeafNodeTBS', join(content, place)))) };
  }

  /** Puts a leaf into an empty place; filled parents above list it until somebody sends it their keys. */
  async add(index: number, leaf?: Leaf): Promise<void> {
    // The secret behind a made-up key is dropped at once: such a member can sign through its seed,
    // but nothing can be decrypted for it.
    this.leaves.set(index, leaf ?? this.leaf(index, await this.keyOf(randomBytes(32))));
    for (const node of this.directPath(index)) this.parents.get(node)?.unmerged.push(index);
  }

  /**
   * Hashes a subtree from the leaves up. Leaves listed in `without` count as blank and also vanish
   * from the parents' unmerged lists. The leaf's index is hashed too, so two blank places differ.
   */
  private treeHash(node: number, without: number[] = []): Buffer {
    if (node % 2 === 0) {
      const leaf = without.includes(node / 2) ? undefined : this.leaves.get(node / 2);
      return hash(join(u8(1), u32(node / 2), leaf ? join(u8(1), leaf.encoded) : u8(0)));
    }
    const below = [vec(this.treeHash(leftOf(node), without)), vec(this.treeHash(rightOf(node), without))];
    return hash(join(u8(2), this.encodeParent(node, without), ...below));
  }

  private encodeParent(node: number, without: number[] = []): Buffer {
    const parent = this.parents.get(node);
    if (!parent) return u8(0);
    const unmerged = parent.unmerged.filter((leaf) => !without.includes(leaf)).map(u32);
    return join(u8(1), vec(parent.key), vec(parent.parentHash), vec(...unmerged));
  }

  /** Fills the path of a member with new keys, as its commit does. Every place beside the path is taken. */
  async renewPath(index: number): Promise<void> {
    this.pathSecrets.clear();
    const path = this.directPath(index);
    let secret: Buffer = randomBytes(32);
    const leafKey = await this.keyOf(secret);
    // Each secret comes from the one below it, so whoever learns the secret of one node can derive
    // those of all nodes above it, but not of those below.
    for (const node of path) {
      secret = deriveSecret(secret, 'path');
      this.pathSecrets.set(node, secret);
      this.parents.set(node, { key: await this.keyOf(secret), parentHash: EMPTY, unmerged: [] });
    }
    // Goes from the root down, because a parent's hash includes the hash it holds of the parent
    // above. For leaf 0 of 8 the order is 7, 3, 1 with the siblings 11, 5 and 2. The leaf comes
    // last, as it signs the hash of its lowest parent.
    let parentHash: Buffer = EMPTY;
    for (const node of path.toReversed()) {
      const parent = this.parents.get(node)!;
      parent.parentHash = parentHash;
      const sibling = index * 2 < node ? rightOf(node) : leftOf(node);
      parentHash = hash(join(vec(parent.key), vec(parentHash), vec(this.treeHash(sibling))));
    }
    this.leaves.set(index, this.leaf(index, leafKey, parentHash));
  }

  private context(): Buffer {
    const rest = join(vec(this.treeHash(this.root)), vec(this.transcript), vec());
    return join(u16(1), u16(1), vec(this.groupId), u64(this.epoch), rest);
  }

  private memberSecret = () => hmac(this.joinerSecret, Buffer.alloc(32));
  private epochSecret = () => expandWithLabel(this.memberSecret(), 'epoch', this.context(), 32);

  private encodeTree(): Buffer {
    const nodes = Array.from({ length: 2 * this.places - 1 }, (_, node) => {
      if (node % 2 === 1) {
        const parent = this.encodeParent(node);
        // In the tree's encoding a type byte (1 for a leaf, 2 for a parent) follows the presence
        // byte, but the tree hash input has no such byte there. A blank parent is just the one
        // zero byte.
        return parent.length === 1 ? parent : join(u8(1), u8(2), parent.subarray(1));
      }
      const leaf = this.leaves.get(node / 2);
      return leaf ? join(u8(1), u8(1), leaf.encoded) : u8(0);
    });
    return vec(...nodes);
  }

  /** Adds a device by its key package and welcomes it; `renew` makes the commit carry new keys for the signer's path. */
  async welcome(index: number, keyPackage: string, signer: number, renew: boolean): Promise<string> {
    const { initKey, reference, leaf } = readKeyPackage(keyPackage);
    await this.add(index, leaf);
    // The new leaf has to be in place first: the parent hashes cover the siblings' subtrees, and
    // the renewed nodes drop it from their unmerged lists.
    if (renew) await this.renewPath(signer);
    return this.encodeWelcome(initKey, reference, signer, renew ? this.sharedSecret(index) : undefined);
  }

  private sharedSecret(index: number): Buffer {
    // The first node on the new member's path that got a secret is where both paths meet. With
    // signer 0 and new leaf 2 the paths are [1, 3, 7] and [5, 3, 7], so the secret of node 3 is
    // handed over.
    return this.pathSecrets.get(this.directPath(index).find((node) => this.pathSecrets.has(node))!)!;
  }

  private async encodeWelcome(initKey: Buffer, reference: Buffer, signer: number, pathSecret?: Buffer) {
    const tag = hmac(deriveSecret(this.epochSecret(), 'confirm'), this.transcript);
    const extensions = vec(join(u16(2), vec(this.encodeTree())));
    const info = join(this.context(), extensions, vec(tag), u32(signer));
    // The signer must be a leaf made by this class, since a device added by its key package leaves
    // no seed here.
    const signature = signWithLabel(this.seeds.get(signer)!, 'GroupInfoTBS', info);
    const welcomeSecret = deriveSecret(this.memberSecret(), 'welcome');
    const key = expandWithLabel(welcomeSecret, 'key', EMPTY, 16);
    const nonce = expandWithLabel(welcomeSecret, 'nonce', EMPTY, 12);
    const sealedInfo = seal(key, nonce, EMPTY, join(info, vec(signature)));
    const path = pathSecret ? join(u8(1), vec(pathSecret)) : u8(0);
    // The sealed group info is bound into this encryption as context, so it has to be finished
    // before the joiner secret is sealed.
    const { enc, ct } = await hpke.seal(
      initKey as unknown as PublicKey,
      join(vec(this.joinerSecret), path, vec()),
      join(vec(text('MLS 1.0 Welcome')), vec(sealedInfo)),
    );
    const secrets = vec(join(vec(reference), vec(enc), vec(ct)));
    return join(u16(1), u16(3), u16(1), secrets, vec(sealedInfo)).toString('base64');
  }

  /** The first message of a member in this epoch. */
  message(sender: number, payload: object): string {
    const epochSecret = this.epochSecret();
    let secret = deriveSecret(epochSecret, 'encryption');
    // Descends from the root to the sender's leaf and derives one secret for each step. For sender
    // 2 of 8 the labels are left, right, left.
    for (let node = this.root; node !== sender * 2; ) {
      const isLeft = sender * 2 < node;
      secret = expandWithLabel(secret, 'tree', text(isLeft ? 'left' : 'right'), 32);
      node = isLeft ? leftOf(node) : rightOf(node);
    }
    const ratchet = expandWithLabel(secret, 'application', EMPTY, 32);
    const guard = randomBytes(4);
    const nonce = Buffer.from(expandWithLabel(ratchet, 'nonce', u32(0), 12));
    // The random guard changes the first four bytes of the nonce. It travels with the sealed
    // sender data, so the receiver can apply it again.
    for (const [at, byte] of guard.entries()) nonce[at]! ^= byte;

    const data = vec(text(JSON.stringify(payload)));
    const place = join(vec(this.groupId), u64(this.epoch));
    const framed = join(place, u8(1), u32(sender), vec(), u8(1), data);
    // The signature covers the wire format, the whole framing and the group context, although the
    // ciphertext holds only the data, the signature and ten bytes of padding.
    const signed = join(u16(1), u16(2), framed, this.context());
    const signature = signWithLabel(this.seeds.get(sender)!, 'FramedContentTBS', signed);
    const ciphertext = seal(
      expandWithLabel(ratchet, 'key', u32(0), 16),
      nonce,
      join(place, u8(1), vec()),
      join(data, vec(signature), Buffer.alloc(10)),
    );
    const senderSecret = deriveSecret(epochSecret, 'sender data');
    // The sender's key and nonce depend on the start of the ciphertext, so the content has to be
    // sealed before the sender data.
    const sample = ciphertext.subarray(0, 32);
    const sealedSender = seal(
      expandWithLabel(senderSecret, 'key', sample, 16),
      expandWithLabel(senderSecret, 'nonce', sample, 12),
      join(place, u8(1)),
      join(u32(sender), u32(0), guard),
    );
    return join(u16(1), u16(2), place, u8(1), vec(), vec(sealedSender), vec(ciphertext)).toString('base64');
  }
}
