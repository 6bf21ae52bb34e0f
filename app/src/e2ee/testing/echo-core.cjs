#!/usr/bin/env node
// Stands for the MLS core where only the store around it is of interest: "encrypts" by writing out as JSON.
const { readFileSync, writeFileSync } = require('node:fs');

const request = JSON.parse(readFileSync(0, 'utf8'));
const { op, state = 'x'.repeat(Number(process.env.NADRI_TEST_CORE_STATE ?? 0)) } = request;
const answers = {
  create_device: () => ({ publicKey: 'key' }),
  sign: () => ({ signature: 'signature' }),
  send: () => ({ bytes: JSON.stringify(request.payload) }),
  receive: () => ({
    payload: JSON.parse(request.bytes),
    senderDeviceId: request.expectedSenderDeviceId,
  }),
  receive_some: () => ({ opened: request.events.map(({ bytes }) => ({ payload: JSON.parse(bytes) })) }),
};
writeFileSync(1, JSON.stringify({ ...answers[op]?.(), state: request.readOnly ? undefined : state }));
process.exit(0);
