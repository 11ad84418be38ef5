import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';

// Test files run side by side in threads. Without this, `homedir` names the home of their process, not the file's own.
const { homedir } = os;
const variable = process.platform === 'win32' ? 'USERPROFILE' : 'HOME';
os.homedir = () => process.env[variable] || homedir();
syncBuiltinESMExports();
