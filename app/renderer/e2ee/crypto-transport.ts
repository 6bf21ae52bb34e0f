import { EnrollmentTransport } from './enrollment-transport';

/** The client of the protected-chat protocol. */
export class CryptoTransport extends EnrollmentTransport {}
