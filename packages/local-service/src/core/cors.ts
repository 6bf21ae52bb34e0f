export interface CorsRules {
  /** The matching origin is sent back; browsers refuse a wildcard together with credentials. */
  origin: (string | RegExp)[];
  credentials: true;
  methods: string[];
  allowedHeaders: string[];
  exposedHeaders: string[];
  maxAge: number;
}

/** The desktop's pages, and anything served on this machine during development. */
const ALLOWED_HOST = /^http:\/\/(?:nadri\.localhost|localhost|127\.0\.0\.1)(?::\d+)?$/;

/** "null" is the origin of a page that was not loaded over HTTP. */
export function isAllowedOrigin(origin: string, configured: readonly string[]): boolean {
  return origin === 'null' || ALLOWED_HOST.test(origin) || configured.includes(origin);
}

export function corsRules(configured: readonly string[]): CorsRules {
  return {
    origin: ['null', ALLOWED_HOST, ...configured],
    credentials: true,
    methods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    allowedHeaders: [
      'Authorization',
      'Content-Type',
      'If-None-Match',
      'Range',
      'X-Request-Id',
      'X-Refresh-Request-Id',
      'X-Nadri-Client-Version',
      'X-Nadri-Platform',
      'X-Nadri-Legal-Consent',
      'X-Nadri-Crypto-Capabilities',
      'X-Nadri-Client-Observation',
      'X-Nadri-QR-Binding',
      'X-Nadri-Known',
      'X-Crypto-Device-Id',
      'X-Crypto-Timestamp',
      'X-Crypto-Nonce',
      'X-Crypto-Signature',
    ],
    exposedHeaders: [
      'ETag',
      'Date',
      'Age',
      'Content-Length',
      'Content-Range',
      'Accept-Ranges',
      'X-Nadri-Sequence',
    ],
    maxAge: 600,
  };
}
