// What the modules have to do when the library starts and ends.
#pragma once

void StartModules();
void ResetModules(); // back to the state of a module that has seen no page yet
void EndModules();
void EndModulesAtUnload(); // as far as it is safe while the process may be ending
