/// The main function of every test program.
#include "support/Patience.h"
#include "support/TestDrive.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <gmock/gmock.h>

int main(int inCount, char** inArguments) {
    ::testing::InitGoogleMock(&inCount, inArguments);
    // It has a name so that it lives until main returns, and so also covers the wait for the
    // executors.
    const test::Patience patience(test::Patience::kUsual);
    test::WatchDisks();
    const int result = RUN_ALL_TESTS();
    // Done before returning, because the static objects are destroyed after that.
    vidavad::threads::WaitForReleasedExecutors();
    return result;
}
